// A user's passwd entry, as read from the audit daemon or /etc/passwd.
#pragma once

#include <sys/types.h>

#include <charconv>
#include <optional>
#include <string>
#include <string_view>

#include "client/shredding.h"

struct UserProfile {
    std::string name;
    ShreddedBytes password;
    uid_t uid = 0;
    gid_t gid = 0;
    std::string gecos;
    std::string homeDirectory;
    std::string shell;
    // Whether the entry came from /etc/passwd and not from the audit daemon.
    bool isLocal = false;
};

// Parses a decimal uid or gid. Returns nothing unless the whole text is such a number.
inline std::optional<uid_t> parseId(std::string_view text) {
    uid_t id;
    const char* end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, id);
    if (error != std::errc() || rest != end) return std::nullopt;
    return id;
}
