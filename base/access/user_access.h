// Whether a user is visible in the zone, and which system rights the user has on this host.
//
// The decision is kept in the user object ("_ZoneVisible", "_SysRights") and made anew when the
// object or its groups are newer than the decision. In a hierarchical zone it follows from the
// user's roles; in any other zone every user is visible, and may log in when enabled in the zone.
//
// When the roles or the kind of the zone can't be told, the decision that the object holds stands.
// Without one these functions throw.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/directory/bindings.h"
#include "base/object/object.h"
#include "base/rights/answers.h"

namespace zorv {

// Decides, and writes the decision into `user`.
void getUserAccess(const ADObject& user, CacheOps ops);

bool hasAccessDecision(const ADObject& user);
// Whether the decision that `user` holds allows a login. False without a decision.
bool hasLoginRights(const ADObject& user);

// Decides, and tells whether the user is visible. During a bulk fill nothing is decided, and the
// answer is true.
bool isUserVisible(const ADObject& user, CacheOps ops);
// Decides, and tells whether the user may log in.
bool isUserAllowedLogin(const ADObject& user, CacheOps ops);

// The kind of answer that the calling thread asks of the authorization store.
sam::Answer rightsAnswer();

// Has the user's groups fetched and the cached decision renewed on the queue "bg-SECOND". False
// when there is no such queue or it takes no more work.
bool scheduleRefreshUserSysrights(const ADObject& user);

// The users with these DNs or extended DNs, in one search.
ADObjectList batchFetchUsers(VEDezurBinding& binding, const std::vector<std::string>& dns,
                             CacheOps ops);

}  // namespace zorv
