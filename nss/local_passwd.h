// The host's own users. The C library isn't asked: it is the one that is asking.
#pragma once

#include <optional>
#include <string_view>

#include "nss/user_profile.h"

// Look a user up in /etc/passwd. Without a user, `error` is ENOENT when the file has no such user,
// and another errno value when it can't be read.
std::optional<UserProfile> CallFrmFileGetpwnam_r(std::string_view name, int& error);
std::optional<UserProfile> CallFrmFileGetpwuid_r(uid_t uid, int& error);

// Reads one line. Nothing for comments, malformed ones, and those that begin with "+" or "-", which
// name no user.
std::optional<UserProfile> getnext(std::string_view line);
