#include "base/autozone/identities.h"

#include <cstdlib>

#include "base/autozone/domain_prefixes.h"
#include "base/autozone/settings.h"
#include "base/autozone/unix_names.h"
#include "base/cache/cached_object_helper.h"
#include "base/cache/object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/foundation/logger.h"
#include "base/object/unix_id.h"
#include "base/system/account_files.h"
#include "base/users/account_state.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"

namespace zorv::autozone {

struct IdKind {
    const char* category;
    const char* attribute;
    // Keeps the id as it was derived, since an override may change `attribute`.
    const char* derivedAttribute;
};

namespace {

LogCategory logger(AUTO_ZONE_LOG);

constexpr IdKind UID{AD_USER_CATEGORY, PN::ZORV_UID, "_DerivedUid"};
constexpr IdKind GID{AD_GROUP_CATEGORY, PN::ZORV_GID, "_DerivedGid"};

constexpr uint32_t DEFAULT_FIRST_ID = 10000;
constexpr uint32_t DEFAULT_NOBODY_GID = 65534;
constexpr uint32_t GUID_ID_MASK = 0x7FFFFFFF;

// Rules out root's id, and the value that system calls take for "no id".
bool canBeGiven(uint32_t id) { return id != 0 && id != UINT32_MAX; }

// Returns the cached account other than `account` that has `id`, or a null object.
ADObject otherHolderOf(uint32_t id, const IdKind& kind, const ADObject& account) {
    const Guid key = helperForCategory(kind.category)->getIDLookUp()->lookupID(id);
    const ADObject holder = key.isNull() || key == account.guid() ? nullptr : dcCache().fetch(key);
    return isUsable(holder) ? holder : nullptr;
}

// Returns false when another account has `id` as its derived id. A clash with an id that an
// override has assigned is the administrator's choice and does not count.
bool isUnique(uint32_t id, const IdKind& kind, const ADObject& account) {
    const ADObject holder = otherHolderOf(id, kind, account);
    if (holder.isNull() || getUnixId(holder, kind.derivedAttribute) != id) return true;
    LOG(logger, WARN, "%s cannot have the id %u, which %s has", account.dn().c_str(), id,
        holder.dn().c_str());
    return false;
}

std::optional<uint32_t> formerId(const ADObject& cached, const IdKind& kind) {
    if (!isUsable(cached)) return std::nullopt;
    const std::optional<uint32_t> id = getUnixId(cached, kind.derivedAttribute);
    return id && isUnique(*id, kind, cached) ? id : std::nullopt;
}

void setId(const ADObject& account, const IdKind& kind, uint32_t id) {
    account[kind.attribute] = account[kind.derivedAttribute] = id;
}

uint32_t genGuidID(const ADObject& account) {
    const auto& bytes = account.guid().value();
    return (bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24) & GUID_ID_MASK;
}

std::optional<uint32_t> applePrimaryGid(const ADObject& user, uint32_t rid) {
    SID sid = user.sid();
    sid.setRid(rid);
    const ADObject group = find(sid, *getGroupAttributes(), defaultOps);
    if (isUsable(group) && group.category() == AD_GROUP_CATEGORY)
        if (const auto gid = getUnixId(group, PN::ZORV_GID)) return gid;
    LOG(logger, DEBUG, "Couldn't found the group %s in the domain ",
        (isUsable(group) ? group.dn() : sid.toMSString()).c_str());
    return std::nullopt;
}

std::optional<uint32_t> gidOfPrimaryGroup(const ADObject& user) {
    if (!user.hasValue(PN::AD_PRIMARYGROUPID))
        return unsignedSetting(PN::NSS_NOBODY_GID, DEFAULT_NOBODY_GID);
    const uint32_t rid = user[PN::AD_PRIMARYGROUPID].toUInt();
    const IdScheme scheme = getIdScheme();
    if (scheme == IdScheme::Sequential) return rid;
    return scheme == IdScheme::RidBased ? genRidID(user, rid) : applePrimaryGid(user, rid);
}

uint32_t fixedPrimaryGid(const std::string& text) {
    if (text.find_first_not_of("0123456789") != text.npos) {
        LOG(logger, DEBUG,
            "auto.schema.primary.gid contains invalid gid (%s), use default value (%u)",
            text.c_str(), DEFAULT_NOBODY_GID);
        return DEFAULT_NOBODY_GID;
    }
    const unsigned long long gid = std::strtoull(text.c_str(), nullptr, 0);
    if (gid <= UINT32_MAX) return static_cast<uint32_t>(gid);
    LOG(logger, DEBUG,
        "auto.schema.primary.gid overflow, use UINT_MAX(%d) instead,            original value is "
        "%s",
        -1, text.c_str());
    return UINT32_MAX;
}

std::optional<uint32_t> primaryGid(const ADObject& user, uint32_t uid) {
    if (hasPrivateGroups()) return uid;
    const std::string fixed = trim(Props().getProperty(PN::AUTO_SCHEMA_PRIMARY_GID));
    return fixed.empty() || fixed == "-1" ? gidOfPrimaryGroup(user) : fixedPrimaryGid(fixed);
}

// Returns the name of the user's primary group, or an empty string when there is no such group.
std::string primaryGroupName(const std::string& user, uint32_t gid) {
    if (hasPrivateGroups()) return user;
    const ADObject group = findGroupByGID(gid, PrivateGroups::exclude);
    if (isUsable(group) && group.hasValue(PN::ZORV_UNIXNAME))
        return group.getString(PN::ZORV_UNIXNAME);
    if (const auto local = localGroupNameByGid(gid)) return *local;
    LOG(logger, INFO,
        "AutoSchema::updateExtUserAttrs: Cannot locate primary group name. User name=%s, GID=%u.",
        user.c_str(), gid);
    return {};
}

std::string homeDirectory(const std::string& user, uint32_t gid) {
    constexpr std::string_view USER = "%{user}", GROUP = "%{pgroup}";
    std::string home = Props().getProperty(PN::AUTO_SCHEMA_HOMEDIR, "/home/%{user}");
    if (const size_t position = home.find(USER); position != home.npos)
        home.replace(position, USER.size(), user);
    const size_t position = home.find(GROUP);
    if (position == home.npos) return home;
    const std::string group = primaryGroupName(user, gid);
    return group.empty() ? group : home.replace(position, GROUP.size(), group);
}

void updateExtUserAttrs(const ADObject& user, uint32_t uid, uint32_t gid) {
    const std::string name = genUnixName(user);
    const std::string shell = Props().getProperty(PN::AUTO_SCHEMA_SHELL, "/bin/bash");
    const std::string home = homeDirectory(name, gid);
    setId(user, UID, uid);
    setId(user, GID, gid);
    user[PN::ZORV_UNIXNAME] = name;
    user[PN::ZORV_LOGINSHELL] = shell;
    user[PN::ZORV_HOMEDIRECTORY] = home;
    user[PN::ZORV_SHELLENABLED] = true;
    user[PN::ZORV_PWSYNC] = PN::AD_UNIXUSERPASSWORD;
    LOG(logger, DEBUG, "updateExtUserAttrs - uid=%u name=%s shell=%s homedir=%s", uid, name.c_str(),
        shell.c_str(), home.c_str());
}

}  // namespace

IdScheme getIdScheme() {
    if (Props().getBool(PN::AUTO_SCHEMA_APPLE_SCHEME, false)) return IdScheme::AppleGuid;
    return Props().getBool(PN::AUTO_SCHEMA_RIDS, true) ? IdScheme::RidBased : IdScheme::Sequential;
}

Identities::Identities()
    : m_nextUid(unsignedSetting(PN::AUTO_SCHEMA_FIRST_UID, DEFAULT_FIRST_ID)),
      m_nextGid(unsignedSetting(PN::AUTO_SCHEMA_FIRST_GID, DEFAULT_FIRST_ID)) {}

uint32_t Identities::countedId(const ADObject& account, const IdKind& kind) {
    std::unique_lock hold(m_mutex);
    if (const auto given = m_counted.find(account.guid()); given != m_counted.end())
        return given->second;
    hold.unlock();
    // With private groups each uid is a gid too, which must not be a real group's.
    const bool sharesIds = hasPrivateGroups(), isUid = &kind == &UID;
    for (;;) {
        const uint32_t id = (isUid ? m_nextUid : m_nextGid)++;
        // The cache still has the ids that earlier runs have counted.
        if (!canBeGiven(id) || !otherHolderOf(id, kind, account).isNull() ||
            (sharesIds && !otherHolderOf(id, isUid ? GID : UID, account).isNull()))
            continue;
        const std::lock_guard guard(m_mutex);
        if (m_countedIds.insert(id).second || !sharesIds)
            return m_counted.emplace(account.guid(), id).first->second;
    }
}

std::optional<uint32_t> Identities::newId(const ADObject& account, const IdKind& kind) {
    const IdScheme scheme = getIdScheme();
    if (scheme == IdScheme::Sequential) return countedId(account, kind);
    const std::optional<uint32_t> id =
        scheme == IdScheme::RidBased ? genRidID(account, account.sid().rid()) : genGuidID(account);
    if (!id) return std::nullopt;
    if (canBeGiven(*id)) return isUnique(*id, kind, account) ? id : std::nullopt;
    LOG(logger, WARN, "%s gets no Unix identity: its id would be %u", account.dn().c_str(), *id);
    return std::nullopt;
}

void Identities::deriveUser(const ADObject& user, const ADObject& cached) {
    std::optional<uint32_t> uid = formerId(cached, UID);
    std::optional<uint32_t> gid = uid ? getUnixId(cached, GID.derivedAttribute) : std::nullopt;
    // Who has got another primary group must not keep the former one's rights.
    if (gid && user.hasValue(PN::AD_PRIMARYGROUPID) && cached.hasValue(PN::AD_PRIMARYGROUPID) &&
        user[PN::AD_PRIMARYGROUPID].toUInt() != cached[PN::AD_PRIMARYGROUPID].toUInt())
        gid.reset();
    if (!uid && !accountDisabled(user)) uid = newId(user, UID);
    if (uid && !gid) gid = primaryGid(user, *uid);
    if (uid && gid) updateExtUserAttrs(user, *uid, *gid);
}

void Identities::deriveGroup(const ADObject& group, const ADObject& cached) {
    if (group.sid().isWellKnown()) return;
    std::optional<uint32_t> gid = formerId(cached, GID);
    if (!gid) gid = newId(group, GID);
    if (!gid) return;
    setId(group, GID, *gid);
    group[PN::ZORV_UNIXNAME] = genUnixName(group);
    LOG(logger, DEBUG, "initExtGroupAttrs - gid=%u name=%s", *gid,
        group.getString(PN::ZORV_UNIXNAME).c_str());
}

void Identities::derive(const ADObject& account) {
    ADObject cached = dcCache().fetch(account.guid());
    // An administrator of another forest can give an account the GUID of one of ours.
    if (isUsable(cached) && !CachedObjectHelper::hasSid(account, cached.sid())) cached = nullptr;
    if (account.category() == AD_GROUP_CATEGORY)
        deriveGroup(account, cached);
    else
        deriveUser(account, cached);
}

}  // namespace zorv::autozone
