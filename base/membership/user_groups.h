// Fetches the groups that a user or a computer belongs to, directly or through nested groups. Their
// SIDs are stored as sorted text in the object's "_groupSidList".
//
// These functions look up other objects, so do not hold a lock while calling them.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Fetches "_groupSidList" again, unless it is fresh or the agent is disconnected. With
// `CacheOps::store` the cached copy is updated too, except while the thread decides a user's shell:
// whoever had that decided stores the whole user. When the directory fails, the list and its time
// stay as they were and nothing is thrown, so check `groupsAreKnown` before trusting an empty list.
void fetchGroups(const ADObject& user, CacheOps ops);
// Like the function above. Despite its name, `force` only means that the result is cached.
inline void fetchGroups(const ADObject& user, bool force) {
    fetchGroups(user, force ? defaultOps : CacheOps::read | CacheOps::revalidate);
}

// Returns whether the user's groups were ever fetched, however long ago. The list may be empty.
bool hasGroupList(const ADObject& user);
// Like `hasGroupList`, but also true when `quorad.get.group.membership` is off, since users then
// have no groups on this host.
bool groupsAreKnown(const ADObject& user);
// Throws BaseException NETWORK_ERROR unless `groupsAreKnown`.
void requireGroups(const ADObject& user);

// Removes the user's own former SIDs ("sIDHistory") from a list of groups. Returns whether it
// removed any.
bool fixGroupList(const ADObject& user, std::vector<std::string>& sids);
bool fixGroupList(const ADObject& user, ADObjectList& groups);

}  // namespace zorv
