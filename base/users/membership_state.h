// Tells whether a user's cached list of groups may still be used. The lists themselves are fetched
// by base/membership.
#pragma once

#include <ctime>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Returns whether the user's list of groups has expired, judging by "_MembershipAcquired". While
// the agent is disconnected it returns false, even for a list that was never fetched.
bool expiredGroup(const ADObject& user, CacheOps ops);

// Returns whether the user has a list of groups that is complete and has not expired.
bool isMembershipUpdated(const ADObject& user, CacheOps ops);

// When a background task was last asked to renew the user's access decision.
inline constexpr char SCHEDULED_REFRESH_ATTRIBUTE[] = "ScheduledRefresh";
// Records that a background task will renew the user's access decision, which was made without a
// fresh list of groups.
void markDecisionAsProvisional(const ADObject& user);
// Returns whether such a decision has outlived the refresh age without having been renewed.
bool isProvisionalDecisionOutdated(const ADObject& user);

// Sorts "_groupSidList" and records the present time as the time at which it was fetched.
void markMembershipAcquired(const ADObject& user);

// Returns whether the groups in the PAC of a logon replace the user's list of groups.
bool usePacForMembership(const ADObject& user);

}  // namespace zorv
