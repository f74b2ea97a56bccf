// A snapshot of all local accounts: the entries of the account files, overlaid with the accounts
// that the zone manages.
#pragma once

#include <set>
#include <string>
#include <unordered_map>

#include "base/accounts/account_file.h"
#include "base/rights/answers.h"

namespace zorv {

class AccountMaps final {
public:
    // When two records have the same name or gid, the later one wins. The zone's records come last.
    AccountMaps(const LocalAccountFiles& files, const ZoneAccounts& zone);

    const ByName<LocalUser>& users() const { return m_users; }
    const ByName<LocalGroup>& groups() const { return m_groups; }

    // Returns the enabled groups that have `gid` or list `name`. The name may be a directory
    // user's.
    std::set<std::string> groupsOf(const std::string& name, const std::string& gid) const;
    // Like `groupsOf`, but returns no groups for a user that the zone has removed.
    std::set<std::string> getLocalUserGroups(const std::string& name, const std::string& gid) const;

    // Returns whether an assignment names the user, its uid, one of its groups, or all local users.
    bool isAssigned(const LocalUser& user, const sam::LocalAccountAssignments& assignments) const;

private:
    void loadUsers(const LocalAccountFiles& files);

    ByName<LocalUser> m_users;
    ByName<LocalGroup> m_groups;
    // The names of enabled groups.
    std::unordered_map<std::string, std::string> m_groupByGid;
    std::unordered_map<std::string, std::set<std::string>> m_groupsByMember;
};

}  // namespace zorv
