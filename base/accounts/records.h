// The records of local users and groups, read from the account files or made from zone profiles.
// All fields are text, exactly as it appears between the colons of a line.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/shredder.h"

namespace zorv {

// The values of a profile's "_State". A group is never `disabled`, and only a managed account can
// be `removed`.
enum class LocalAccountState : int { enabled = 1, disabled = 2, removed = 3 };

struct LocalUser {
    std::string name{};
    LocalAccountState state = LocalAccountState::enabled;
    // Whether the record comes from a zone profile rather than from the file.
    bool managed = false;
    std::string uid{};
    std::string gid{};
    std::string gecos{};
    std::string home{};
    std::string shell{};
};

struct LocalGroup {
    std::string name{};
    LocalAccountState state = LocalAccountState::enabled;
    bool managed = false;
    std::string gid{};
    std::vector<std::string> members{};
};

template <class Record>
using ByName = std::map<std::string, Record, std::less<>>;
using NameSet = std::set<std::string, std::less<>>;

// The accounts that the zones define for this host. `findFault` has accepted every record.
struct ZoneAccounts {
    ByName<LocalUser> users{};
    ByName<LocalGroup> groups{};
    // The names of profiles that could not be used. Strict mode leaves these accounts alone.
    NameSet sparedUsers{};
    NameSet sparedGroups{};
    // Whether all profiles and roles could be read. If not, no account is removed.
    bool complete = false;
    // Whether a profile was refused. Strict mode then removes no account, since the refused profile
    // may be meant for any of them.
    bool hasRefusedProfile = false;
};

// Returns whether two users have the same passwd fields, apart from the password.
bool sameUserEntry(const LocalUser& a, const LocalUser& b);

// Returns why a record from the directory must not be written to the account files, or an empty
// text when it is safe. A value is unsafe if it would add a field or a line, or change the line's
// meaning. For a removed account only the name is checked.
std::string_view findFault(const LocalUser& user);
std::string_view findFault(const LocalGroup& group);

// Computes the password fields of managed accounts from the keys `quorad.local.account.*`.
class PasswordRules final {
public:
    PasswordRules();

    // The password field for /etc/passwd on a host with a shadow file, and the one for /etc/group.
    const std::string& userPlaceholder() const { return m_userPlaceholder; }
    const std::string& groupPlaceholder() const { return m_groupPlaceholder; }

    bool isDisabled(std::string_view field) const { return field.starts_with(m_disabledPrefix); }
    // Returns the password field for a user in `state` whose field is `current` now: the disabled
    // prefix is added or removed. The result is never empty; a user without a password gets a
    // locked field.
    Shredder getUserPasswd(LocalAccountState state, std::string_view current) const;

private:
    const std::string m_disabledPrefix;
    const std::string m_userPlaceholder;
    const std::string m_groupPlaceholder;
};

}  // namespace zorv
