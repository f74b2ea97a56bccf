// The host's own users. The C library isn't asked: it is the one that is asking.
#pragma once

#include <optional>
#include <string_view>

#include "nss/user_profile.h"

// Nothing when /etc/passwd has no such user, or can't be read.
std::optional<UserProfile> CallFrmFileGetpwnam_r(std::string_view name);
std::optional<UserProfile> CallFrmFileGetpwuid_r(uid_t uid);

// Reads one line. Nothing for comments, malformed ones, and those that begin with "+" or "-", which
// name no user.
std::optional<UserProfile> getnext(std::string_view line);
