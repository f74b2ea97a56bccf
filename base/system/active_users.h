// The users that are active on this host.
#pragma once

#include <sys/types.h>

#include <set>
#include <string>

namespace zorv {

// The ids of all users that own a process, which always include root and the caller. Throws
// SystemException when /proc can't be listed.
std::set<uid_t> CurrentUsers();
// Whether `user` owns a process. Each call scans /proc, so call `CurrentUsers` once to test several
// users.
bool IsActiveUsername(uid_t user);

// The names of the users that have a live login session according to utmp.
std::set<std::string> CurrentUsers_UTMP();

}  // namespace zorv
