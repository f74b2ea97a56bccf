// Decides whether a user is visible in the zone, and which system rights the user has on this host.
//
// The decision is stored in the user object ("_ZoneVisible", "_SysRights"), and is made again when
// the object or its list of groups is newer than the decision. In a hierarchical zone it follows
// from the user's roles. In any other zone every user is visible, and may log in if the zone
// profile is enabled.
//
// When the roles or the zone hierarchy can't be read, the object's last decision stays in force. If
// the object has no decision yet, these functions throw.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/directory/bindings.h"
#include "base/object/object.h"
#include "base/rights/answers.h"

namespace zorv {

// Makes the decision, unless the stored one is still fresh, and writes it into `user`.
void getUserAccess(const ADObject& user, CacheOps ops);

bool hasAccessDecision(const ADObject& user);
// Returns whether the decision stored in `user` allows a login; false when there is no decision.
bool hasLoginRights(const ADObject& user);

// Calls `getUserAccess` and returns whether the user is visible. During a bulk fill it decides
// nothing and returns true.
bool isUserVisible(const ADObject& user, CacheOps ops);
// Calls `getUserAccess` and returns whether the user may log in.
bool isUserAllowedLogin(const ADObject& user, CacheOps ops);

// Returns `sam::Answer::quick` while the calling thread does a bulk fill, and `exact` otherwise.
sam::Answer rightsAnswer();

// Queues a task on "bg-SECOND" that fetches the user's groups and renews the cached decision.
// Returns false when that queue does not exist or takes no more work.
bool scheduleRefreshUserSysrights(const ADObject& user);

// Fetches the users with these DNs or extended DNs, and their profiles, in a few searches for all.
ADObjectList batchFetchUsers(const BindingPtr& binding, const std::vector<std::string>& dns,
                             CacheOps ops);

}  // namespace zorv
