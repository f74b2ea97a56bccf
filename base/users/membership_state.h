// Tells whether a user's cached list of groups may still be used, and which groups the calling
// thread is expanding. The lists themselves are fetched by base/membership.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Returns whether the user's list of groups has expired, judging by "_MembershipAcquired". While
// the agent is disconnected it returns false, even for a list that was never fetched.
bool expiredGroup(const ADObject& user, CacheOps ops);

// Returns whether the user has a list of groups that is complete and has not expired.
bool isMembershipUpdated(const ADObject& user, CacheOps ops);

// Sorts "_groupSidList" and records the present time as the time at which it was fetched.
void markMembershipAcquired(const ADObject& user);

// Returns whether the groups in the PAC of a logon replace the user's list of groups.
bool usePacForMembership(const ADObject& user);

// Returns the DNs of the groups whose members the calling thread is expanding, outermost first.
const std::vector<std::string>& getGroupExpansionStack();

// Keeps a group on the calling thread's expansion stack until the end of the scope.
class GroupExpansion final {
public:
    explicit GroupExpansion(std::string dn);
    ~GroupExpansion();
    GroupExpansion(const GroupExpansion&) = delete;
    GroupExpansion& operator=(const GroupExpansion&) = delete;
};

}  // namespace zorv
