// Lists of users in the audit configuration. An entry is "name" or "uid", with more fields behind
// colons when they are needed: "ann:no_audit:1005:localuser".
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nss/audit_level.h"
#include "nss/notes.h"

struct UserProperty {
    // Empty in an entry that begins with a uid.
    std::string name;
    std::optional<uid_t> uid;
    AuditLevel auditLevel;
};

struct UserList {
    // The configuration's key for it, and that key's default.
    const char* name = "";
    const char* standard = "";
    std::vector<UserProperty> entries;

    // The first entry of the user; null when there is none.
    const UserProperty* find(std::string_view user) const;
    const UserProperty* find(uid_t uid) const;
};

// An entry without a level gets `standard`.
UserProperty parseUserProperty(std::string_view entry, AuditLevel standard, Notes& notes);
