// Reads /etc/passwd directly. Calling `getpwnam` would re-enter the name-service switch, which is
// the module's caller.
#pragma once

#include <optional>
#include <string_view>

#include "nss/user_profile.h"

// These look a user up in /etc/passwd. When they return nothing, `error` is ENOENT if there is no
// such user, and EIO if the file can't be read.
std::optional<UserProfile> CallFrmFileGetpwnam_r(std::string_view name, int& error);
std::optional<UserProfile> CallFrmFileGetpwuid_r(uid_t uid, int& error);

// Parses one line of /etc/passwd. Returns nothing for comments, malformed lines, and the NIS
// compatibility lines that begin with "+" or "-".
std::optional<UserProfile> getnext(std::string_view line);
