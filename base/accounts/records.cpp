#include "base/accounts/records.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"

namespace zorv {
namespace {

constexpr char LOCKED[] = "!";

bool isField(std::string_view text) {
    return std::ranges::none_of(text, [](char c) {
        return c == ':' || static_cast<unsigned char>(c) < ' ' || c == '\x7f';
    });
}

// A line that begins with "+" or "-" stands for other sources, and one with "#" is a comment.
// Names also stand in lists with commas.
bool isName(std::string_view text) {
    return !text.empty() && isField(text) && text.find_first_of(", ") == text.npos &&
           text.find_first_of("+-#") != 0;
}

// To the system, the highest number means "no id".
bool isId(std::string_view text) {
    const auto id = parseNumber<uint32_t>(text);
    return id && *id != std::numeric_limits<uint32_t>::max();
}

}  // namespace

bool sameUserEntry(const LocalUser& a, const LocalUser& b) {
    return std::tie(a.name, a.uid, a.gid, a.gecos, a.home, a.shell) ==
           std::tie(b.name, b.uid, b.gid, b.gecos, b.home, b.shell);
}

std::string_view findFault(const LocalUser& user) {
    if (!isName(user.name)) return "its name is not valid";
    if (user.state == LocalAccountState::removed) return {};
    if (!isId(user.uid) || !isId(user.gid)) return "its uid or gid is not a valid number";
    if (!isField(user.gecos) || !isField(user.home) || !isField(user.shell))
        return "its GECOS field, home or shell holds a colon or a control character";
    return {};
}

std::string_view findFault(const LocalGroup& group) {
    if (!isName(group.name)) return "its name is not valid";
    if (group.state == LocalAccountState::removed) return {};
    if (!isId(group.gid)) return "its gid is not a valid number";
    if (!std::ranges::all_of(group.members, isName)) return "the name of a member is not valid";
    return {};
}

PasswordRules::PasswordRules()
    : m_disabledPrefix(
          Props().getProperty(PN::QUORAD_LOCAL_ACCOUNT_DISABLED_USER_SHADOW_PREFIX, LOCKED)),
      m_userPlaceholder(Props().getProperty(PN::QUORAD_LOCAL_ACCOUNT_USER_PASSWORD_FIELD, "x")),
      m_groupPlaceholder(Props().getProperty(PN::QUORAD_LOCAL_ACCOUNT_GROUP_PASSWORD_FIELD, "x")) {}

Shredder PasswordRules::getUserPasswd(LocalAccountState state, std::string_view current) const {
    Shredder field;
    if (state == LocalAccountState::disabled) {
        if (!isDisabled(current)) field.append(m_disabledPrefix);
    } else {
        // Some tools lock a password with two marks.
        for (int i = 0; i < 2 && isDisabled(current); ++i)
            current.remove_prefix(m_disabledPrefix.size());
    }
    field.append(current);
    // An empty field would let anybody in without a password.
    if (field.empty()) field.append(m_disabledPrefix.empty() ? LOCKED : m_disabledPrefix);
    return field;
}

}  // namespace zorv
