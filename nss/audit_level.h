// How much of a user's logins is recorded.
#pragma once

#include <optional>
#include <string_view>

// The agent daemon counts the same way.
enum AuditLevel : int {
    audit_if_possible = 0,  // without the audit daemon other sources answer
    no_audit = 1,           // users keep their shells
    audit_required = 2,     // without the audit daemon only some users may log in
    use_sysrights = 3,      // the agent daemon decides
};

// For the log; "not_set" for numbers without a meaning.
const char* VSXAuditLevelToString(int level);

// The name in any case; or a number, of which 0 and 1 are known.
std::optional<AuditLevel> VSXStringToAuditLevel(std::string_view text);
