// Whether a user belongs to one of several named groups.
//
// These functions throw when the directory could not be asked, and BaseException 1019 when the
// user's groups are unknown: a deny list must not take that for "no member".
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// How the groups are named.
enum class GroupKind { unixName = 0, windowsName = 1, either = 2 };
// Whether a user whose "_Gid" is the group's counts as a member.
enum class PrimaryGid { counts, skipped };

// Names for which there is no group are passed over. For Unix names, a member list that an override
// has set can exclude a member of the directory's group.
bool internalValidateUserGroup(const ADObject& user, const std::vector<std::string>& groups,
                               GroupKind kind, PrimaryGid gid, CacheOps ops);
inline bool validateUserGroup(const ADObject& user, const std::vector<std::string>& groups,
                              GroupKind kind, CacheOps ops) {
    return internalValidateUserGroup(user, groups, kind, PrimaryGid::counts, ops);
}
// The same for a user's name. False when there is no such user.
bool isUserInGroups(const std::string& name, const std::vector<std::string>& groups, GroupKind kind,
                    CacheOps ops);

}  // namespace zorv
