// The host's local users and groups: entries of its account files, and those that the zone manages.
// All fields are text, as it stands between the colons of a line.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/shredder.h"

namespace zorv {

// The values of a profile's "_State". Groups are never disabled, and only managed accounts removed.
enum class LocalAccountState : int { enabled = 1, disabled = 2, removed = 3 };

struct LocalUser {
    std::string name{};
    LocalAccountState state = LocalAccountState::enabled;
    // From a zone's profile, not from the file.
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

// What the zones want of this host's accounts. All records are fit to stand in a line.
struct ZoneAccounts {
    ByName<LocalUser> users{};
    ByName<LocalGroup> groups{};
    // The names of profiles that could not be used. Strict mode leaves these accounts alone.
    NameSet sparedUsers{};
    NameSet sparedGroups{};
    // False when anything could not be read. No account is removed then.
    bool complete = false;
};

// Whether the six fields other than the password are the same.
bool sameUserEntry(const LocalUser& a, const LocalUser& b);

// What keeps a record from the directory out of the account files: a value that would add a field
// or a line, or give the line another meaning. Empty when there is nothing. Of a removed account
// only the name counts.
std::string_view findFault(const LocalUser& user);
std::string_view findFault(const LocalGroup& group);

// The password fields of managed accounts, by the keys "quorad.local.account.*".
class PasswordRules final {
public:
    PasswordRules();

    // The field in /etc/passwd while there is a shadow file, and the field in /etc/group.
    const std::string& userPlaceholder() const { return m_userPlaceholder; }
    const std::string& groupPlaceholder() const { return m_groupPlaceholder; }

    bool isDisabled(std::string_view field) const { return field.starts_with(m_disabledPrefix); }
    // The field that holds the password of an enabled or disabled user, when it is `current` now.
    // It is never empty: a user without a password gets a locked field.
    Shredder getUserPasswd(LocalAccountState state, std::string_view current) const;

private:
    const std::string m_disabledPrefix;
    const std::string m_userPlaceholder;
    const std::string m_groupPlaceholder;
};

}  // namespace zorv
