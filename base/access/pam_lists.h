// The lists of who may log in: `pam.allow.users`, `pam.allow.groups`, `pam.deny.users` and
// `pam.deny.groups`. When an allow list has entries, the deny lists don't count.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/object/object.h"

namespace zorv {

// Whether the lists let the user in. False when a list or a group on it can't be read.
bool IsUserAllowed(const ADObject& user);
// The same, but nothing when a list or a group on it can't be read.
std::optional<bool> askPamLists(const ADObject& user);

// Whether an item is the Unix name, or is `kerberosName` ("name@REALM") with its realm in any case.
bool isUserInList(const std::vector<std::string>& list, std::string_view unixName,
                  std::string_view kerberosName);

enum class Membership { any, primaryGroupOnly };

// Whether the user belongs to one of the groups, which have Unix names or directory names. A group
// that doesn't exist has no members. Throws when the answer can't be told.
bool IsUserInGroup(const std::vector<std::string>& groups, const ADObject& user,
                   Membership membership = Membership::any);

// Refreshes the members of the groups on the allow and deny lists.
void RefreshPamControlGroups();

}  // namespace zorv
