// The list of the local users that may log in even when their session can't be audited,
// /etc/velmorix/share/apu.lst. Other programs read it. It has the line "NAME::::::" for each user
// in the order of the names, or the one name "+" for all users.
#pragma once

#include "base/accounts/account_maps.h"

namespace zorv {

// The users of `accounts` that the assignments name, or "+".
NameSet getAlwaysPermitLoginUsers(const AccountMaps& accounts,
                                  const sam::LocalAccountAssignments& assignments);

// These three return false, and leave the list as it was, when it can't be made or written.

// Writes the list from the roles that always permit login. It is "+" when the zone has no system
// rights or the audit product is not installed.
bool UpdateAlwaysPermitLoginUsersFile();
// Sees to it that there is a list: "+", unless a zone with system rights has one already.
bool InitAlwaysPermitLoginUsersFile();
bool WriteAlwaysPermitLoginUsersFile(const NameSet& users);

}  // namespace zorv
