// The groups that a user or a computer belongs to, nested ones included. They stand in the object's
// "_groupSidList" as SID texts, sorted.
//
// Nothing here takes a lock, and all of it may look up other objects: hold no lock over a call.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Brings "_groupSidList" up to date, unless it is fresh or the agent is disconnected; with
// `CacheOps::store` also in the cache. When the directory fails, the list and its time stay as they
// were, and nothing is thrown: ask `groupsAreKnown` before taking an empty list for an answer.
void fetchGroups(const ADObject& user, CacheOps ops);
// The same; `force` stores the result.
inline void fetchGroups(const ADObject& user, bool force) {
    fetchGroups(user, force ? defaultOps : CacheOps::read | CacheOps::revalidate);
}

// Whether "_groupSidList" is an answer, however old. False when the groups could never be fetched.
// True also when `quorad.get.group.membership` says that users have no groups here.
bool groupsAreKnown(const ADObject& user);

// Removes the user's own former SIDs ("sIDHistory") from a list of groups, and returns whether
// there were any.
bool fixGroupList(const ADObject& user, std::vector<std::string>& sids);
bool fixGroupList(const ADObject& user, ADObjectList& groups);

}  // namespace zorv
