// Loads who holds which role.

#include "base/cache/categories.h"
#include "base/directory/bindings.h"
#include "base/directory/find.h"
#include "base/directory/thread_work.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/ldap/errors.h"
#include "base/membership/group_members.h"
#include "base/membership/member_lists.h"
#include "base/rights/computer_roles.h"
#include "base/rights/insert_row.h"
#include "base/rights/principal_type.h"
#include "base/rights/sam_loader.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

constexpr std::string_view LOCAL_SUFFIX = "@localhost";
constexpr std::string_view FOREIGN_CONTAINER = ",cn=foreignsecurityprincipals";

bool isLocal(std::string_view type) {
    return type == PrincipalType::LOCAL_USER || type == PrincipalType::LOCAL_GROUP;
}

bool isEverybody(std::string_view type) {
    return type == PrincipalType::EVERY_USER || type == PrincipalType::EVERY_LOCAL_USER;
}

void warnAbout(const ADObject& assignment, const std::exception& error) {
    LOG(logger, WARN, "Unable to load role assignment '%s' due to parse error: %s",
        assignment.dn().c_str(), error.what());
}

std::optional<AssignmentRecord> readAssignmentOrWarn(const ADObject& object, ZoneStyle style) {
    const std::string data = object.getString(PN::AD_MSDS_AZAPPLICATIONDATA);
    if (data.empty()) return AssignmentRecord{};
    try {
        return style == ZoneStyle::classic ? readAssignmentBinary(data) : readAssignment(data);
    } catch (const BadDataException& e) {
        warnAbout(object, e);
        return std::nullopt;
    }
}

// The name in "root@localhost" or "%wheel@localhost".
std::string parseLocalName(const std::string& member, std::string_view type) {
    if (member.find(LOCAL_SUFFIX) == member.npos)
        throw BadDataException("Invalid local user/group format: " + member);
    const std::string name = substringBefore(member, LOCAL_SUFFIX);
    if (type == PrincipalType::LOCAL_USER) return name;
    if (!name.starts_with('%')) throw BadDataException("Invalid local group format: " + name);
    return name.substr(1);
}

// The names up to the first one that is malformed.
std::vector<std::string> localNamesOf(const ADObject& assignment, std::string_view type) {
    std::vector<std::string> names;
    try {
        for (const std::string& member : assignment[PN::AD_DISPLAYNAME])
            names.push_back(parseLocalName(member, type));
    } catch (const BadDataException& e) {
        warnAbout(assignment, e);
    }
    return names;
}

// Look-ups during a build are bulk look-ups: those don't ask for the rights that are being built.
bool isDirectoryGroupName(const std::string& unixName) {
    const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
    return isUsable(findGroupByUnixName(unixName, PrivateGroups::include));
}

// A principal of another forest has no DN in its key, only "cn=" and its SID.
bool isForeignKey(const std::string& key) { return key.find(",dc=") == key.npos; }
std::string sidOfForeignKey(const std::string& key) { return upper(DN::cnFromDn(key)); }

// Returns the SID in a member value, or the one that a foreign principal's key consists of.
std::string sidOfMember(const std::string& member, const std::string& key) {
    return isForeignKey(key) ? sidOfForeignKey(key) : SID::fromExtendedDN(member).toMSString();
}

}  // namespace

void SamLoader::loadAssignments(const ADObject& scope, CacheOps ops) {
    LOG(logger, DEBUG, "Loading Role Assignments");
    const bool isComputerRole =
        scope.getString(PN::AD_DISPLAYNAME).find(COMPUTER_ROLE_MARK) != std::string::npos;
    const std::string computerRole = isComputerRole ? scope.getString(PN::AD_MSDS_AZSCOPENAME) : "";
    const std::string container = childContainerDN("AzRoleObjectContainer-", scope);
    bool containerExists = false;
    try {
        readContainer({.base = container,
                       .attributes = *getAttributeList(AttrListId::azRole),
                       .extendedDNs = ExtendedDN::keep},
                      ops, [&](ADObject& object) {
                          containerExists = true;
                          addAssignment(object, computerRole, ops);
                      });
    } catch (const LDAPNoSuchObjectException&) {
        if (containerExists) throw;
        LOG(logger, DEBUG, "There are no assignments: %s does not exist", container.c_str());
    }
}

void SamLoader::addAssignment(ADObject& object, const std::string& computerRole, CacheOps ops) {
    const auto record = readAssignmentOrWarn(object, m_style);
    m_skipped |= !record;
    if (!record) return;
    const std::string& type = record->principalType;
    const char* members = isEverybody(type) ? ""
                          : isLocal(type)   ? PN::AD_DISPLAYNAME
                                            : PN::AD_MSDS_MEMBERSFORAZROLE;
    LOG(logger, DEBUG, "Loading assignment: ptype=%s, attrname=%s", type.c_str(), members);

    const Assignment assignment{*record, rolesOf(object), computerRole};
    if (assignment.roles.empty()) {
        LOG(logger, TRACE, "Skip role assignment have no role: assignment ptype=%s", type.c_str());
    } else if (isEverybody(type)) {
        LOG(logger, DEBUG, "Adding role(s) for special entity, ptype=%s", type.c_str());
        addRows(assignment, type, "");
    } else if (!object.attributeExists(members)) {
        LOG(logger, DEBUG, "No members in role assignment, ptype=%s", type.c_str());
    } else if (isLocal(type)) {
        assignToLocalMembers(object, assignment);
    } else {
        if (object[members].truncated())
            getStoreBinding(object.dn())
                ->getAttributeValues(object, members, ExtendedDN::keep, ops);
        for (const std::string& member : object[members])
            assignToDirectoryMember(member, assignment);
    }
}

std::vector<int64_t> SamLoader::rolesOf(const ADObject& assignment) const {
    std::vector<int64_t> roles;
    for (const std::string& value : assignment[PN::AD_MSDS_TASKSFORAZROLE]) {
        const std::string dn = DN::dnFromExtendedDN(value);
        if (const auto role = m_rolesByDn.find(lower(dn)); role != m_rolesByDn.end())
            roles.push_back(role->second);
        else
            LOG(logger, DEBUG, "missing role %s (reason:No result) ", dn.c_str());
    }
    return roles;
}

void SamLoader::assignToLocalMembers(const ADObject& object, const Assignment& assignment) {
    const std::string& type = assignment.record.principalType;
    const std::vector<std::string> names = localNamesOf(object, type);
    m_skipped |= names.size() != object[PN::AD_DISPLAYNAME].size();
    for (const std::string& name : names) {
        if (type == PrincipalType::LOCAL_GROUP) {
            if (isDirectoryGroupName(name)) {
                LOG(logger, DEBUG,
                    "Ignore the role-assignment on the AD group with format of local group: %s",
                    name.c_str());
                continue;
            }
            m_localGroups.insert(name);
        }
        addRows(assignment, type, name);
    }
}

void SamLoader::assignToDirectoryMember(const std::string& member, const Assignment& assignment) {
    const std::string key = substringBefore(lower(DN::dnFromExtendedDN(member)), FOREIGN_CONTAINER);
    const auto assignAs = [&](std::string_view type) {
        if (type == PrincipalType::USER && !isForeignKey(key) && member.starts_with("<GUID="))
            assignToUser(member, key, assignment);
        else if (type != PrincipalType::GROUP)
            addRows(assignment, type, key);
        else if (const auto sid = groupSid(member, key))
            addRows(assignment, type, *sid);
    };
    if (!assignment.record.principalType.empty()) return assignAs(assignment.record.principalType);
    // A principal of unknown kind gets a user row and a group row; the wrong one never matches.
    const Kind kind = isForeignKey(key) ? kindOfForeignPrincipal(key) : kindOf(member);
    if (kind != Kind::group) assignAs(PrincipalType::USER);
    if (kind != Kind::user) assignAs(PrincipalType::GROUP);
}

// A user who is moved keeps the GUID, so the table `member` leads from that to the user's key. It
// also leads back, which tells whose roles those of a DN are when somebody else takes it over.
// Cached assignments may have different DNs of one user, who must have one key.
void SamLoader::assignToUser(const std::string& user, const std::string& key,
                             const Assignment& assignment) {
    m_assignedUsers.push_back(user);
    const Guid guid = Guid::fromExtendedDN(user);
    const auto [known, isNew] = m_userKeys.try_emplace(guid, key);
    if (isNew) {
        addMember(guid.toDN(), key);
        addMember(key, guid.toDN());
    }
    addRows(assignment, PrincipalType::USER, known->second);
}

// The kind is unknown when the principal's forest can't be asked or doesn't trust ours.
SamLoader::Kind SamLoader::kindOfForeignPrincipal(const std::string& key) {
    const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
    try {
        const ADObject found =
            find(SID(sidOfForeignKey(key)), *getUserAndGroupAttributes(), defaultOps);
        if (!isUsable(found) || found.attributeExists(PN::ZORV_FAKEOBJECT)) return Kind::unknown;
        return found.category() == AD_GROUP_CATEGORY ? Kind::group : Kind::user;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "IsGroup() failed to find group: %s", e.what());
        return Kind::unknown;
    }
}

SamLoader::Kind SamLoader::kindOf(const std::string& member) const {
    LOG(logger, DEBUG, "IsGroup: %s", member.c_str());
    const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
    try {
        if (isUsable(findObject(member, AD_GROUP_CATEGORY, UnixOnly::no, m_lookupFlags)))
            return Kind::group;
        LOG(logger, DEBUG, "group not found: %s", member.c_str());
    } catch (const ZORVException& e) {
        if (isConnectionFailure(e) && !isOtherDomainsFailure(e)) throw;
        LOG(logger, DEBUG, "IsGroup() failed to find group: %s", e.what());
        if (isConnectionFailure(e)) return Kind::unknown;
    }
    return Kind::user;
}

// Also writes the group's members, the first time that it is named.
std::optional<std::string> SamLoader::groupSid(const std::string& member, const std::string& key) {
    if (const auto known = m_groupSids.find(key); known != m_groupSids.end()) return known->second;

    // A group that this host may not read, or whose domain is not the host's own, doesn't stop the
    // build.
    const bool isForeign = isForeignKey(key);
    if (!isForeign && member.starts_with("<GUID=")) m_assignedGroups.push_back(member);
    bool lacksMembers = false;
    ADObject group = nullptr;
    try {
        group = fetchGroupMembersDN(member, m_lookupFlags);
    } catch (const ZORVException& e) {
        if (!isForeign && e.rc() != result::NAME_BLOCKED && !isOtherDomainsFailure(e)) throw;
        lacksMembers = isConnectionFailure(e);
        LOG(logger, DEBUG, "Can't read the group %s: %s", key.c_str(), e.what());
    }
    std::optional<std::string> sid;
    if (isUsable(group)) {
        lacksMembers = zorv::lacksMembers(group, MemberSide::unixNames);
        sid = group.sid().toMSString();
        expandGroup(group);
    } else if (isForeign || lacksMembers) {
        // An assignment may also restrict its holders, so it must not be lost with the members.
        sid = sidOfMember(member, key);
        LOG(logger, INFO,
            "Unable to fetch foreign group object (%s) and its members from foreign forest. Group "
            "member are not updated to XR cache, simply add the role assigned to the group's SID "
            "to XR cache.",
            sid->c_str());
    } else {
        LOG(logger, INFO,
            "Cannot find group '%s'.Failed to add role assigned to the Ad group to XR cache!",
            key.c_str());
    }
    m_lacksMembers |= lacksMembers;
    return m_groupSids[key] = sid;
}

void SamLoader::addRows(const Assignment& assignment, std::string_view type,
                        std::string_view principal) {
    LOG(logger, DEBUG, "Adding role(s) for %s, ptype=%s", std::string(principal).c_str(),
        std::string(type).c_str());
    for (const int64_t role : assignment.roles)
        insertRow(m_insertAssignment, role, type, principal, assignment.record.start,
                  assignment.record.end, assignment.computerRole);
}

}  // namespace zorv::sam
