// Whether the groups that are cached with a user may still be used, and which groups the calling
// thread is expanding. `membership` fetches the groups.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Whether the user's groups are due to be fetched again; "_MembershipAcquired" tells when they
// last were. False while the agent is disconnected, even when they never were fetched.
bool expiredGroup(const ADObject& user, CacheOps ops);

// Whether the user has a list of groups that is complete and not expired.
bool isMembershipUpdated(const ADObject& user, CacheOps ops);

// To be called when "_groupSidList" was fetched: sorts the list and stamps it as fresh.
void markMembershipAcquired(const ADObject& user);

// Whether the user's groups are taken from a Kerberos PAC.
bool usePacForMembership(const ADObject& user);

// The DNs of the groups whose members the calling thread is expanding, the outermost first.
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
