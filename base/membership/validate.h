// Tests whether a user belongs to any of several groups that are given by name.
//
// These functions throw when the directory could not be asked, and throw BaseException
// `result::NETWORK_ERROR` when the user's groups are unknown. A deny list must not take either
// failure for "not a member".
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Whether the groups are given by their Unix names, their directory names, or either.
enum class GroupKind { unixName = 0, windowsName = 1, either = 2 };
// Whether a user counts as a member of the group whose gid is the user's primary gid.
enum class PrimaryGid { counts, skipped };

// Returns whether the user is in one of `groups`. Names of groups that do not exist are skipped.
// With `GroupKind::unixName`, the user must also be on a member list that an override has set.
bool internalValidateUserGroup(const ADObject& user, const std::vector<std::string>& groups,
                               GroupKind kind, PrimaryGid gid, CacheOps ops);
inline bool validateUserGroup(const ADObject& user, const std::vector<std::string>& groups,
                              GroupKind kind, CacheOps ops) {
    return internalValidateUserGroup(user, groups, kind, PrimaryGid::counts, ops);
}
// Like `validateUserGroup`, for a user given by name. Returns false when there is no such user.
bool isUserInGroups(const std::string& name, const std::vector<std::string>& groups, GroupKind kind,
                    CacheOps ops);

}  // namespace zorv
