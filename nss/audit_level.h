// Audit levels, which say whether a user's login sessions are recorded.
#pragma once

#include <optional>
#include <string_view>

// The numbers are the same as those of `vxqGetAuditLevel`.
enum AuditLevel : int {
    audit_if_possible = 0,  // without the audit daemon, the next passwd source answers
    no_audit = 1,           // users keep their shells
    audit_required = 2,     // without the audit daemon, only always-permitted users log in
    use_sysrights = 3,      // the agent daemon decides
};

// Returns the name of `level`, or "not_set" for a number that is no AuditLevel.
const char* VSXAuditLevelToString(int level);

// Parses a level's name (case is ignored) or the old numeric form, 0 or 1. Returns nothing for any
// other text.
std::optional<AuditLevel> VSXStringToAuditLevel(std::string_view text);
