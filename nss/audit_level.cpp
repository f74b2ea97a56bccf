#include "nss/audit_level.h"

#include <charconv>

#include "safe/text.h"

namespace {

constexpr const char* NAMES[] = {"audit_if_possible", "no_audit", "audit_required",
                                 "use_sysrights"};

std::optional<AuditLevel> VSXAuditLevelValueDeprecatedFromString(std::string_view text) {
    int number = -1;
    std::from_chars(text.data(), text.data() + text.size(), number);
    if (number != audit_if_possible && number != no_audit) return std::nullopt;
    return static_cast<AuditLevel>(number);
}

}  // namespace

const char* VSXAuditLevelToString(int level) {
    return level >= audit_if_possible && level <= use_sysrights ? NAMES[level] : "not_set";
}

std::optional<AuditLevel> VSXStringToAuditLevel(std::string_view text) {
    if (!text.empty() && IsDigitChar(text.front()))
        return VSXAuditLevelValueDeprecatedFromString(text);
    for (int level = audit_if_possible; level <= use_sysrights; ++level)
        if (SafeEqualNoCase(text, NAMES[level])) return static_cast<AuditLevel>(level);
    return std::nullopt;
}
