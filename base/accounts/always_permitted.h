// The list of the local users that may log in even when their session can't be audited,
// /etc/velmorix/share/apu.lst. Other programs read it. It has the line "NAME::::::" for each user
// in the order of the names, or the one name "+" for all users.
#pragma once

#include "base/accounts/account_maps.h"

namespace zorv {

// Returns the names of the users in `accounts` that the assignments cover, or "+" for all users.
NameSet getAlwaysPermitLoginUsers(const AccountMaps& accounts,
                                  const sam::LocalAccountAssignments& assignments);

// The following functions return false, and leave the list unchanged, when it can't be computed or
// written.

// Writes the list from the roles that always permit login. It is "+" when the zone has no system
// rights or the audit product is not installed.
bool UpdateAlwaysPermitLoginUsersFile();
// Writes the list "+", unless the zone has system rights and a list already exists.
bool InitAlwaysPermitLoginUsersFile();
bool WriteAlwaysPermitLoginUsersFile(const NameSet& users);

}  // namespace zorv
