// Who uses this host now.
#pragma once

#include <sys/types.h>

#include <set>
#include <string>

namespace zorv {

// The users that own processes, root and the caller always among them. Throws SystemException when
// the processes can't be listed.
std::set<uid_t> CurrentUsers();
// Whether the user owns one. For several users `CurrentUsers` costs as much as for one.
bool IsActiveUsername(uid_t user);

// The names of those with a login session on a terminal.
std::set<std::string> CurrentUsers_UTMP();

}  // namespace zorv
