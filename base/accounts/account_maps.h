// All local accounts at one moment: the entries of the files, and over them the zone's accounts.
#pragma once

#include <set>
#include <string>
#include <unordered_map>

#include "base/accounts/account_file.h"
#include "base/rights/answers.h"

namespace zorv {

class AccountMaps final {
public:
    // Of two records with one name or one gid, the later one counts, and the zone's come last.
    AccountMaps(const LocalAccountFiles& files, const ZoneAccounts& zone);

    const ByName<LocalUser>& users() const { return m_users; }
    const ByName<LocalGroup>& groups() const { return m_groups; }

    // The enabled groups that have this gid or list this name, which may be a directory user's.
    std::set<std::string> groupsOf(const std::string& name, const std::string& gid) const;
    // The same, but none for a user that the zone has removed.
    std::set<std::string> getLocalUserGroups(const std::string& name, const std::string& gid) const;

    // Whether an assignment names the user, its uid or one of its groups, or all local users.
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
