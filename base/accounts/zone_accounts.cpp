#include "base/accounts/zone_accounts.h"

#include <unordered_set>

#include "base/accounts/account_maps.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/zones/name_policy.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

using State = LocalAccountState;

State stateOf(const ADObject& profile) { return State{profile.getInt(PN::ZORV_STATE, 0)}; }

LocalUser userOf(const ADObject& profile) {
    return {.name = profile.getString(PN::ZORV_UNIXNAME),
            .state = stateOf(profile),
            .managed = true,
            .uid = profile.getString(PN::ZORV_UID),
            .gid = profile.getString(PN::ZORV_GID),
            .gecos = profile.getString(PN::ZORV_GECOS),
            .home = profile.getString(PN::ZORV_HOMEDIRECTORY),
            .shell = profile.getString(PN::ZORV_LOGINSHELL)};
}

LocalGroup groupOf(const ADObject& profile) {
    LocalGroup group{.name = profile.getString(PN::ZORV_UNIXNAME),
                     .state = stateOf(profile),
                     .managed = true,
                     .gid = profile.getString(PN::ZORV_GID)};
    if (group.state == State::enabled)
        for (const std::string& member : profile[PN::ZORV_MEMBERS])
            if (std::string name = trim(member); !name.empty())
                group.members.push_back(std::move(name));
    return group;
}

bool isKnownState(const LocalUser& user) {
    return user.state >= State::enabled && user.state <= State::removed;
}

bool isKnownState(const LocalGroup& group) {
    return group.state == State::enabled || group.state == State::removed;
}

// Sets `hasRefusedProfile` for a record that is malformed.
template <class Record>
bool isUsableRecord(const Record& record, const char* kind, bool& hasRefusedProfile) {
    const std::string name = printableOrHex(record.name);
    if (const auto limit = loginNameLimit(); limit && record.name.size() > *limit) {
        LOG(logger, INFO, "Ignore managed local user %s exceeded max login length %zu",
            name.c_str(), *limit);
        return false;
    }
    if (!isKnownState(record)) {
        LOG(logger, DEBUG, "Ignore managed local %s %s of unrecognized state %d", kind,
            name.c_str(), static_cast<int>(record.state));
        return false;
    }
    const std::string fault(findFault(record));
    if (fault.empty()) return true;
    LOG(logger, WARN, "Ignore managed local %s %s: %s", kind, name.c_str(), fault.c_str());
    hasRefusedProfile = true;
    return false;
}

bool isSuperuser(std::string_view uid) { return parseNumber<uint32_t>(uid) == 0u; }

void addGroups2Maps(const ADObjectList& profiles, ZoneAccounts& zone) {
    for (const ADObject& profile : profiles) {
        const LocalGroup group = groupOf(profile);
        if (!isUsableRecord(group, "group", zone.hasRefusedProfile)) {
            zone.sparedGroups.insert(group.name);
            continue;
        }
        zone.groups[group.name] = group;
        LOG(logger, DEBUG, "Added managed local group %s to local group map %s members",
            group.name.c_str(), group.members.empty() ? "without" : "with");
    }
}

void addUsers2Maps(const ADObjectList& profiles, const sam::LocalAccountAssignments& assignments,
                   const LocalAccountFiles& files, ZoneAccounts& zone) {
    const AccountMaps withZoneGroups(files, zone);
    std::unordered_set<std::string_view> superusers;
    for (const AccountLine& line : files.passwd.lines())
        if (line.isEntry() && isSuperuser(line.id())) superusers.insert(line.name());

    for (const ADObject& profile : profiles) {
        const LocalUser user = userOf(profile);
        if (!withZoneGroups.isAssigned(user, assignments)) {
            LOG(logger, DEBUG, "Found no visible role assigned to managed local user %s",
                printableOrHex(user.name).c_str());
            if (assignments.mayBeIncomplete) zone.sparedUsers.insert(user.name);
        } else if (!isUsableRecord(user, "user", zone.hasRefusedProfile)) {
            zone.sparedUsers.insert(user.name);
        } else if (superusers.contains(user.name) &&
                   (user.state != State::enabled || !isSuperuser(user.uid))) {
            LOG(logger, WARN,
                "Ignore managed local user %s: it would take away an account of uid 0",
                user.name.c_str());
            zone.sparedUsers.insert(user.name);
        } else {
            zone.users[user.name] = user;
            LOG(logger, DEBUG, "Added managed local user %s to user map", user.name.c_str());
        }
    }
}

}  // namespace

ZoneAccounts selectZoneAccounts(const ZoneProfiles& profiles,
                                const std::optional<sam::LocalAccountAssignments>& assignments,
                                const LocalAccountFiles& files) {
    ZoneAccounts zone{
        .sparedUsers = profiles.users.skippedNames,
        .sparedGroups = profiles.groups.skippedNames,
        .complete = assignments && profiles.users.complete && profiles.groups.complete,
        .hasRefusedProfile =
            profiles.users.hasNamelessProfile || profiles.groups.hasNamelessProfile};
    addGroups2Maps(profiles.groups.profiles, zone);
    if (assignments) addUsers2Maps(profiles.users.profiles, *assignments, files, zone);
    return zone;
}

std::map<std::string, std::string> setupExtendedAttrsEx(const ADObject& profile,
                                                        const ExtAttrMap& attributes) {
    std::map<std::string, std::string> values;
    for (const ExtAttrMap::Entry& entry : attributes)
        if (profile.hasValue(entry.attribute))
            values.emplace(entry.attribute, entry.listValued
                                                ? joinStrings(profile[entry.attribute], ",")
                                                : profile.getString(entry.attribute));
    return values;
}

}  // namespace zorv
