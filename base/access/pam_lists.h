// Evaluates the login lists `pam.allow.users`, `pam.allow.groups`, `pam.deny.users` and
// `pam.deny.groups`. When an allow list has entries, the deny lists are ignored.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/object/object.h"

namespace zorv {

// Returns whether the lists allow the user to log in. Returns false when a list or a group on it
// can't be read.
bool IsUserAllowed(const ADObject& user);
// Like `IsUserAllowed`, but returns nothing when a list or a group on it can't be read.
std::optional<bool> askPamLists(const ADObject& user);

// Returns whether `list` has `unixName` or `kerberosName` ("name@REALM"). The case of the realm is
// ignored.
bool isUserInList(const std::vector<std::string>& list, std::string_view unixName,
                  std::string_view kerberosName);

enum class Membership { any, primaryGroupOnly };
// What it means for a user to be in a listed group.
enum class ListEffect { admits, refuses };

// Returns whether the user belongs to one of `groups`, which are Unix names or directory names.
// Groups that do not exist are skipped. Where the list admits, a membership that comes only from a
// nested distribution group doesn't count. When the user is in none of the groups that can be
// asked, it throws if the membership in another one can't be determined.
bool IsUserInGroup(const std::vector<std::string>& groups, const ADObject& user, ListEffect effect,
                   Membership membership = Membership::any);

// Refreshes the members of a group that the configuration names. Returns false when there is no
// such group, which the cache then knows for another while.
bool refreshListedGroup(const std::string& name);
// Refreshes the members of the groups on the allow and deny lists. Throws at the end when one of
// the groups could not be asked about.
void RefreshPamControlGroups();

}  // namespace zorv
