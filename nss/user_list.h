// The lists of users in the audit configuration. An entry is a name or a uid, optionally followed
// by an audit level, a uid and a user type: "ann:no_audit:1005:localuser".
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
    // The list's configuration key and that key's default value, for log messages.
    const char* name = "";
    const char* standard = "";
    std::vector<UserProperty> entries;

    // These return the first entry with that name or uid, or null when there is none.
    const UserProperty* find(std::string_view user) const;
    const UserProperty* find(uid_t uid) const;
};

// Parses one entry of a list. An entry without a valid level gets the level `standard`. A malformed
// entry is reported in `notes` and still returned.
UserProperty parseUserProperty(std::string_view entry, AuditLevel standard, Notes& notes);
