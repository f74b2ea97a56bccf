/*
 * Rewrites user and group objects according to configured entries and tells the caller whether to
 * keep each object. An entry is first searched for in list order, and then its non-empty fields
 * replace the object's attributes. The same object may pass through again, so flags on it record
 * what an override has set, and a group's overridden member list is withdrawn before the list is
 * applied anew. Further functions find or refresh the groups that the entries name, and merge in
 * members from the local group file.
 */
#include "base/access/overrides.h"

#include "base/access/pam_lists.h"
#include "base/directory/deferred_failure.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/membership/group_members.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/users/find.h"

namespace zorv {

namespace {

LogCategory logger("daemon.override");

using Field = OverrideEntry::Field;

void reportBad(const OverrideEntry& entry) {
    LOG(logger, WARN, "Bad override entry %s", entry.shown.c_str());
}

bool keyMatches(const OverrideEntry& entry, const ADObject& object) {
    // An entry without a key but with fields matches every object, so the entries after it are
    // never reached.
    if (entry.key.empty() && !entry.fields.empty()) return true;
    if (!entry.key.empty() && !entry.namesGroup())
        return NssOverridingNameMatchesObj(entry.key, object);
    // What remains is a key that names a group, or an entry with neither key nor fields. A group
    // key needs at least one character after its first, and it can only match a person. A group
    // object that meets such an entry is therefore reported and not matched.
    if (entry.key.size() < 2 || object.category() != PN::AD_CATEGORY_PERSON) {
        reportBad(entry);
        return false;
    }
    const bool primaryOnly = Props().getBool(PN::NSS_PASSWD_OVERRIDE_PRIMARY_GROUP_ONLY, false);
    // The effect follows the entry's action, since it changes the answer: membership that comes
    // only through a nested distribution group counts for an entry that removes, but not for one
    // that keeps.
    return IsUserInGroup({entry.key.substr(1)}, object,
                         entry.removes() ? ListEffect::refuses : ListEffect::admits,
                         primaryOnly ? Membership::primaryGroupOnly : Membership::any);
}

// The entry that keeps the object; null when the list removes it.
const OverrideEntry* findKeepingEntry(const std::vector<OverrideEntry>& list,
                                      const ADObject& object) {
    const bool isUser = isUserObject(object);
    // Order decides. If an entry that removes bob stands before one that matches everybody, bob is
    // removed and alice is kept. The other way round, both are kept.
    for (const OverrideEntry& entry : list) {
        if (!MatchEntry(entry, object)) continue;
        // Points into `list`, so the caller must hold the list for as long as it uses the entry.
        if (!entry.removes()) return &entry;
        LOG(logger, DEBUG, "removing %s %s due to override %s", isUser ? "user" : "group",
            object.getString(PN::ZORV_UNIXNAME).c_str(), entry.shown.c_str());
        return nullptr;
    }
    LOG(logger, DEBUG, "%s %s didn't match anything in override, removing",
        isUser ? "User" : "Group", object.getString(PN::ZORV_UNIXNAME).c_str());
    return nullptr;
}

// The field's text; nothing when the entry leaves the object's value alone.
std::optional<std::string_view> replacement(const OverrideEntry& entry, Field field,
                                            const char* list) {
    const std::string_view text = entry.field(field);
    // Empty text means "no change", so an override can't blank an attribute.
    if (text.empty()) return std::nullopt;
    LOG(logger, DEBUG, "%s override replacing field %zu with %s", list, static_cast<size_t>(field),
        std::string(text).c_str());
    return text;
}

// Gives nothing both for an empty field and for text that is no valid id. Only the latter is
// reported, and the object keeps its id in either case.
std::optional<uint32_t> replacementId(const OverrideEntry& entry, Field field, const char* list) {
    const auto text = replacement(entry, field, list);
    const auto id = text ? parseOverrideId(*text) : std::nullopt;
    if (text && !id) reportBad(entry);
    return id;
}

void applyName(const OverrideEntry& entry, const ADObject& object, const char* list) {
    const auto name = replacement(entry, Field::name, list);
    if (!name) return;
    // Must come before the next assignment, which discards the old value of ZORV_UNIXNAME.
    object[PN::ZORV_OVERRIDDENNAME] = originalUnixName(object);
    object[PN::ZORV_UNIXNAME] = *name;
    object[PN::ZORV_UNIXNAMEOVER] = true;
}

void ApplyUserOverrides(const OverrideEntry& entry, const ADObject& user) {
    static constexpr std::pair<Field, const char*> IDS[] = {{Field::id, PN::ZORV_UID},
                                                            {Field::gid, PN::ZORV_GID}};
    static constexpr std::pair<Field, const char*> TEXTS[] = {{Field::gecos, PN::ZORV_GECOS},
                                                              {Field::home, PN::ZORV_HOMEDIRECTORY},
                                                              {Field::shell, PN::ZORV_LOGINSHELL}};
    // Only a warning: the remaining steps still run and the user is kept.
    if (entry.fields.empty()) reportBad(entry);
    applyName(entry, user, "passwd");
    for (const auto& [field, attribute] : IDS)
        if (const auto id = replacementId(entry, field, "passwd")) user[attribute] = *id;
    for (const auto& [field, attribute] : TEXTS)
        if (const auto text = replacement(entry, field, "passwd")) user[attribute] = *text;
}

// Undoes a member list that an earlier pass set. The markers for acquired membership go with it,
// since they would otherwise describe a list that is gone. Groups without the flag keep their
// members.
void withdrawMemberOverride(const ADObject& group) {
    if (!group.getBool(PN::ZORV_MEMBERSHIPOVER, false)) return;
    group[PN::ZORV_MEMBERSHIPOVER] = false;
    group.erase(PN::ZORV_MEMBERS);
    group.erase(PN::ZORV_MEMBERSHIPACQUIRED);
    group.erase(PN::ZORV_UNIXMEMBERSHIPACQUIRED);
}

void addMembers(const ADObject& group, std::string_view names) {
    // Appends to the members already present, and the sort then drops duplicates. A caller that
    // wants to replace the list has to clear it first.
    group[PN::ZORV_MEMBERS].addCList(names);
    sortUniqueValues(group, PN::ZORV_MEMBERS);
}

void ApplyGroupOverrides(const OverrideEntry& entry, const ADObject& group) {
    if (entry.fields.empty()) LOG(logger, WARN, "Bad group override entry %s", entry.shown.c_str());
    // Done even if this entry sets members again, because an entry without members must not leave
    // the list of a former override behind.
    withdrawMemberOverride(group);
    applyName(entry, group, "group");
    const auto gid = replacementId(entry, Field::id, "group");
    // With gid 500 and an override to 600, 500 is saved and 600 is set. On a second pass the gid
    // is already 600, so the saved 500 isn't overwritten.
    if (gid && gid != getUnixId(group, PN::ZORV_GID)) {
        group[PN::ZORV_OVERRIDDENID] = group.getString(PN::ZORV_GID);
        group[PN::ZORV_GID] = *gid;
    }
    if (const auto members = replacement(entry, Field::members, "group")) {
        group[PN::ZORV_MEMBERS].clear();
        addMembers(group, *members);
        // Makes `IsUserInGroup` answer from this list instead of asking for the group's
        // membership, unless the group is the user's primary one.
        group[PN::ZORV_MEMBERSHIPOVER] = true;
    }
}

}  // namespace

bool MatchEntry(const OverrideEntry& entry, const ADObject& object) {
    const bool matches = keyMatches(entry, object);
    if (matches)
        LOG(logger, DEBUG, "%s matches override entry %s", originalUnixName(object).c_str(),
            entry.shown.c_str());
    else
        LOG(logger, TRACE, "%s does not match override entry %s", originalUnixName(object).c_str(),
            entry.shown.c_str());
    return matches;
}

bool NssOverrideUser(const ADObject& user) {
    // Read before the object is touched, so that an exception leaves the user as it was.
    const OverrideList list = getPasswdOverrides();
    // Reset ahead of the test for an empty list, or a user renamed in an earlier pass would keep
    // the flag after the overrides are gone.
    user[PN::ZORV_UNIXNAMEOVER] = false;
    if (list->empty()) return true;
    const OverrideEntry* entry = findKeepingEntry(*list, user);
    if (entry) ApplyUserOverrides(*entry, user);
    return entry != nullptr;
}

bool NssOverrideGroup(const ADObject& group) {
    const OverrideList list = getGroupOverrides();
    group[PN::ZORV_UNIXNAMEOVER] = false;
    if (list->empty()) {
        // The list may have been emptied since the last pass, so members that it once set have to
        // go here too.
        withdrawMemberOverride(group);
        return true;
    }
    const OverrideEntry* entry = findKeepingEntry(*list, group);
    if (entry) ApplyGroupOverrides(*entry, group);
    return entry != nullptr;
}

ADObjectList NssGetOverrideGroupsWithMembers() {
    ADObjectList groups;
    const OverrideList list = getGroupOverrides();
    if (list->empty()) return groups;
    for (const OverrideEntry& entry : *list) {
        if (entry.action != '+' || entry.key.empty() || entry.field(Field::members).empty())
            continue;
        const ADObject group = findGroupByName(entry.key, PrivateGroups::include);
        // The entry alone proves nothing: an earlier entry without members may have decided this
        // group, and then the flag is false.
        if (isUsable(group) && group.getBool(PN::ZORV_MEMBERSHIPOVER, false))
            groups.push_back(group);
    }
    LOG(logger, DEBUG, "Found %zu groups with membership override", groups.size());
    return groups;
}

void NssRefreshPasswdOverrideGroups() {
    DeferredFailure failure;
    const OverrideList list = getPasswdOverrides();
    for (const OverrideEntry& entry : *list) {
        if (!entry.namesGroup()) continue;
        LOG(logger, TRACE, "Refresh NSS group: %s", entry.shown.c_str());
        try {
            // A group that doesn't exist only causes a warning. An exception is kept until the
            // loop has tried the other groups.
            if (!refreshListedGroup(entry.key.substr(1)))
                LOG(logger, WARN, "Invalid group entry %s in password overrides. Group not found.",
                    entry.shown.c_str());
        } catch (const ZORVException&) {
            failure.keepCurrent();
        }
    }
    failure.rethrow();
}

void AddLocalGroupMembers(const ADObject& group) {
    // The values are the positions in a line of the group file, and `count` is the number of
    // fields that a line must have.
    enum GroupField { name, password, gid, members, count };
    const std::string groupName = group.getString(PN::ZORV_UNIXNAME);
    const std::optional<uint32_t> groupId = getUnixId(group, PN::ZORV_GID);
    if (groupName.empty() || !groupId) return;

    const ValueListPtr lines = Props().getValueList(PN::QUORAD_LOCAL_GROUP_FILE, "file:/etc/group");
    for (const std::string& line : *lines) {
        const std::vector<std::string> fields = splitChar(line, ':');
        // For group "staff" with gid 500, the line "staff:x:500:ann,bob" is taken, but
        // "staff:x:501:ann" is skipped, since name and gid must both agree.
        if (fields.size() != count || fields[name] != groupName ||
            parseUnixId(fields[gid]) != groupId)
            continue;
        LOG(logger, DEBUG, "Add local users %s to group %s", fields[members].c_str(),
            groupName.c_str());
        if (!fields[members].empty()) addMembers(group, fields[members]);
        // The first matching line ends the search, even when it lists no members.
        return;
    }
}

}  // namespace zorv
