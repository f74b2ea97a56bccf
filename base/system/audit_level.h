// The audit level, which says whether a user's sessions are audited. It comes from the flags of the
// user's roles.
#pragma once

#include <string_view>

namespace zorv {

// The numbers are stored and sent to clients.
enum AuditLevel : int { AUDIT_IF_POSSIBLE = 0, AUDIT_NOT_REQUESTED = 1, AUDIT_REQUIRED = 2 };

constexpr unsigned FLAG_AUDIT_NOT_REQUESTED = 0x10;
constexpr unsigned FLAG_AUDIT_REQUIRED = 0x20;

// The level that the flags stand for. AUDIT_REQUIRED wins when both flags are set.
constexpr AuditLevel auditLevelFromFlags(unsigned flags) {
    if (flags & FLAG_AUDIT_REQUIRED) return AUDIT_REQUIRED;
    return flags & FLAG_AUDIT_NOT_REQUESTED ? AUDIT_NOT_REQUESTED : AUDIT_IF_POSSIBLE;
}

// The name of a level; "Unknown" for a number that is no level.
constexpr std::string_view auditLevelToString(int level) {
    constexpr std::string_view NAMES[] = {"AuditIfPossible", "AuditNotRequested", "AuditRequired"};
    return level >= AUDIT_IF_POSSIBLE && level <= AUDIT_REQUIRED ? NAMES[level] : "Unknown";
}

constexpr bool bit9Set(unsigned flags) { return flags & 1u << 9; }

}  // namespace zorv
