/*
 * Builds lookup tables from the account files and the zone's records, and answers from them which
 * groups a user has and whether an assignment covers the user. The constructor loads the files
 * first and the zone second, so that the zone's records replace those of the host. The tables
 * don't change afterwards, and the queries only read them.
 */
#include "base/accounts/account_maps.h"

#include <algorithm>

#include "base/foundation/logger.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

}  // namespace

AccountMaps::AccountMaps(const LocalAccountFiles& files, const ZoneAccounts& zone) {
    loadUsers(files);
    for (const auto& [name, user] : zone.users) m_users[name] = user;

    for (const AccountLine& line : files.group.lines()) {
        // A group that the zone also has is skipped here, or else members listed only in the file
        // would keep their membership.
        if (!line.isEntry() || zone.groups.contains(line.name())) continue;
        const LocalGroup group = groupOf(line);
        m_groups[group.name] = group;
        m_groupByGid[group.gid] = group.name;
        // A long group may be split over several lines.
        for (const std::string& member : group.members) m_groupsByMember[member].insert(group.name);
    }
    for (const auto& [name, group] : zone.groups) {
        m_groups[name] = group;
        // A zone group that isn't enabled still appears in `groups()`, but gives nobody a
        // membership.
        if (group.state != LocalAccountState::enabled) continue;
        m_groupByGid[group.gid] = name;
        for (const std::string& member : group.members) m_groupsByMember[member].insert(name);
    }
}

void AccountMaps::loadUsers(const LocalAccountFiles& files) {
    const PasswordRules rules;
    std::unordered_map<std::string_view, bool> disabled;
    // The password field is taken from the shadow file if that was read, and otherwise from the
    // passwd file. With duplicate names `emplace` keeps the first line's result. The keys are
    // views into `files`, which outlives this map.
    for (const AccountLine& line : (files.shadow ? *files.shadow : files.passwd).lines())
        if (line.isEntry()) disabled.emplace(line.name(), rules.isDisabled(line.password()));

    for (const AccountLine& line : files.passwd.lines()) {
        if (!line.isEntry()) continue;
        LocalUser& user = m_users[std::string(line.name())] = userOf(line);
        // For a user without a shadow entry the lookup inserts false, so the user stays enabled.
        if (disabled[line.name()]) user.state = LocalAccountState::disabled;
    }
}

std::set<std::string> AccountMaps::groupsOf(const std::string& name, const std::string& gid) const {
    std::set<std::string> groups;
    if (const auto listed = m_groupsByMember.find(name); listed != m_groupsByMember.end())
        groups = listed->second;
    // An empty gid means that no primary group is known. The set merges a primary group that also
    // lists the user as a member.
    if (const auto primary = m_groupByGid.find(gid); !gid.empty() && primary != m_groupByGid.end())
        groups.insert(primary->second);
    return groups;
}

std::set<std::string> AccountMaps::getLocalUserGroups(const std::string& name,
                                                      const std::string& gid) const {
    const auto user = m_users.find(name);
    // A name missing from the table passes, since it may belong to a directory user who is a
    // member of local groups.
    if (user == m_users.end() || user->second.state != LocalAccountState::removed)
        return groupsOf(name, gid);
    LOG(logger, DEBUG, "ignoring role assignments to local user %s of REMOVE state", name.c_str());
    return {};
}

bool AccountMaps::isAssigned(const LocalUser& user,
                             const sam::LocalAccountAssignments& assignments) const {
    // The group test comes last because it has to build a set. The user's state plays no part
    // here.
    return assignments.allUsers || assignments.users.contains(user.name) ||
           assignments.uids.contains(user.uid) ||
           std::ranges::any_of(groupsOf(user.name, user.gid), [&](const std::string& group) {
               return assignments.groups.contains(group);
           });
}

}  // namespace zorv
