#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/object/unix_id.h"
#include "base/system/account_files.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/finders.h"
#include "base/users/group_helper.h"
#include "base/zones/name_policy.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.group");

// A domain-local security group.
constexpr int32_t PRIVATE_GROUP_TYPE = static_cast<int32_t>(0x80000004);
constexpr int PRIVATE_GROUP_TOKEN = 65535;

// Returns null for a private group, which the cache returns just like a real one.
ADObject withoutPrivate(const ADObject& group) {
    return isUsable(group) && group.hasValue(PN::ZORV_FAKEOBJECT) ? nullptr : group;
}

ADObject describePrivateGroup(const ADObject& user) {
    const ADObject group(PN::AUTO_PRIVATE_GROUP_DN + user.dn());
    group.setGuid(Guid::generate());
    group.setAcquired(user.getAcquired());
    // No real SID has this revision.
    if (!user.sid().empty()) group[PN::ZORV_SID] = user.sid().toMSString().replace(2, 1, "99");
    group[PN::AD_OBJECTCATEGORY] =
        VS("CN=%s,%s,%s", AD_GROUP_CATEGORY, PN::SCHEMA_DN, DN::domainFromDN(user.dn()).c_str());
    group[PN::AD_GROUPTYPE] = PRIVATE_GROUP_TYPE;
    group[PN::AD_CANONICALNAME] = DN::canonicalFromDN(group.dn());
    group[PN::AD_PRIMARYGROUPTOKEN] = PRIVATE_GROUP_TOKEN;
    group[PN::ZORV_FAKEOBJECT] = true;
    for (const char* same :
         {PN::AD_SAMACCOUNTNAME, PN::ZORV_UNIXNAME, PN::ZORV_GID, PN::ZORV_SERVER})
        user.copyAttribute(group, same);

    group[PN::AD_MEMBER] = DN::extendedDN(user.guid(), user.sid(), user.dn());
    group[PN::ZORV_MEMBERS] = getUnixName(user);
    group[PN::ZORV_MEMBERSDN] = user.dn();
    if (user.getBool(PN::ZORV_UNIXNAMEOVER, false))
        group[PN::ZORV_MEMBERSOVRD] = user.getString(PN::ZORV_OVERRIDDENNAME);
    return group;
}

// A user called "wheel" must not bring a group of that name into being.
bool privateGroupIsForbidden(const ADObject& user, uint32_t gid) {
    const ADObject squashed = describePrivateGroup(user);
    squashRoot(squashed);
    return getUnixName(squashed) != getUnixName(user) ||
           ignoreUnixName(getUnixName(user), DSObjectType_Group) || localGroupNameByGid(gid);
}

// The user's private group, when `findRival` finds no group that has its name or its number.
// `finder` names the look-up in the log.
ADObject privateGroupOf(const ADObject& user, const char* finder,
                        const std::function<ADObject()>& findRival) {
    if (!isUsable(user)) return nullptr;
    const std::optional<uint32_t> gid = getUnixId(user, PN::ZORV_GID);
    if (!gid || gid != getUnixId(user, PN::ZORV_UID) || privateGroupIsForbidden(user, *gid))
        return nullptr;

    const ADObject rival = findRival();
    if (!isUsable(rival)) return makeAutoPrivateGroup(user);
    if (getUnixName(rival) == getUnixName(user) && getUnixId(rival, PN::ZORV_GID) == gid) {
        LOG(logger, DEBUG, "Found auto private group %s(%u) is  not fake",
            getUnixName(rival).c_str(), *gid);
        return rival;
    }
    LOG(logger, INFO, "%s: Group %s(%s) hides private group for User %s(%u)", finder,
        getUnixName(rival).c_str(), rival.getString(PN::ZORV_GID).c_str(),
        getUnixName(user).c_str(), *gid);
    return nullptr;
}

ADObject privateGroupWithGid(uint32_t gid, CacheOps ops) {
    if (localGroupNameByGid(gid)) return nullptr;
    const ADObject user = findUserByUID(gid, ops);
    return privateGroupOf(user, "findByGID", [&] {
        return findGroupByUnixName(getUnixName(user), PrivateGroups::exclude, ops);
    });
}

ADObject privateGroupNamed(const std::string& name, CacheOps ops) {
    const ADObject user = findUserByUnixName(name, ops);
    if (!isUsable(user) || getUnixName(user) != name) return nullptr;
    return privateGroupOf(user, "findByName", [&] {
        return findGroupByGID(*getUnixId(user, PN::ZORV_GID), PrivateGroups::exclude, ops);
    });
}

// The cached group or negative entry with this key and account; null when there is none.
ADObject cachedByAccount(const Guid& key, const std::string& account, const std::string& domain,
                         CacheOps ops) {
    if (key.isNull()) return nullptr;
    const ADObject cached = withoutPrivate(find(key, *getGroupAttributes(), ops));
    if (cached.isNull() || !equalNoCase(cached.getString(PN::AD_SAMACCOUNTNAME), account) ||
        !equalNoCase(DN::domainFromDN(cached.dn()), domain))
        return nullptr;
    return cached;
}

bool hasDirectoryForm(const std::string& name) {
    return name.find_first_of("/@") != name.npos || parseQualifiedName(name, Blocking::ignore);
}

}  // namespace

ADObject makeAutoPrivateGroup(const ADObject& user) {
    const ADObject group = describePrivateGroup(user);
    if (ZorvCache* cache = user.getCache()) cache->store(group);
    return group;
}

ADObject findGroupByGID(uint32_t gid, PrivateGroups privateGroups, CacheOps ops) {
    ADObject group = GroupObjectHelper::instance().findByUnixID(gid, ops);
    if (privateGroups == PrivateGroups::exclude) return withoutPrivate(group);
    if (group.isNull()) group = privateGroupWithGid(gid, ops);
    if (!group.isNull()) return group;
    // A missing zone must not fail the look-ups of users whose primary group is a local one.
    if (getZoneHierarchy()->lacksZone() && localGroupNameByGid(gid)) return nullptr;
    return rememberUnixMiss(AD_GROUP_CATEGORY, PN::ZORV_GID, std::to_string(gid), ops);
}

ADObject findGroupByUnixName(const std::string& name, PrivateGroups privateGroups, CacheOps ops) {
    if (!canBeUnixName(name) || name.find('/') != name.npos || !zoneHasUnixObjects() ||
        ignoreUnixName(name, DSObjectType_Group))
        return nullptr;
    ADObject group = GroupObjectHelper::instance().findByUnixName(name, ops);
    if (privateGroups == PrivateGroups::exclude) return withoutPrivate(group);
    if (group.isNull()) group = privateGroupNamed(name, ops);
    if (!group.isNull()) return group;
    return rememberUnixMiss(AD_GROUP_CATEGORY, PN::ZORV_UNIXNAME, name, ops);
}

ADObject findGroupBySamAccountName(const std::string& name, CacheOps ops) {
    LOG(logger, TRACE, "findGroupBySamAccountName: name=%s cacheOps=0x%x", name.c_str(),
        bitsOf(ops));
    if (!canBeName(name)) return nullptr;
    const auto [account, givenDomain] = parseName(name);
    if (account.empty()) return nullptr;
    const std::string domain = givenDomain.empty() ? requireJoinedDomain()->domain : givenDomain;
    const Guid key = has(ops, CacheOps::read)
                         ? GroupObjectHelper::instance().indexOfAccount(account, domain)
                         : Guid();
    if (const ADObject cached = cachedByAccount(key, account, domain, ops); !cached.isNull())
        return cached;

    const BindingPtr binding = bindingOf(domain);
    if (!binding) return nullptr;
    const ADObject group = findbyAttr(binding, givenDomain.empty() ? openCatalog() : nullptr,
                                      {AD_GROUP_CATEGORY, PN::AD_SAMACCOUNTNAME, account}, ops);
    if (isUsable(group)) {
        forgetMiss(key);
        return group;
    }
    LOG(logger, DEBUG, "Can't find group '%s'", name.c_str());
    return rememberMiss(AD_GROUP_CATEGORY, PN::AD_SAMACCOUNTNAME, account, ops, domain);
}

ADObject findGroupByCanonicalName(const std::string& name, CacheOps ops) {
    return findByCanonicalName(name, AD_GROUP_CATEGORY, ops);
}

ADObject findGroupByADName(const std::string& name, CacheOps ops) {
    return name.find('/') == name.npos ? findGroupBySamAccountName(name, ops)
                                       : findGroupByCanonicalName(name, ops);
}

ADObject findGroupByName(const std::string& name, PrivateGroups privateGroups, CacheOps ops) {
    const auto byUnixName = [&] { return findGroupByUnixName(name, privateGroups, ops); };
    const auto byADName = [&] { return findGroupByADName(name, ops); };
    if (!hasDirectoryForm(name)) return findEither(byUnixName, byADName, ops);
    // The Unix name is tried only when the directory has answered that no group has this name.
    const ADObject group = byADName();
    return isUsable(group) ? group : byUnixName();
}

}  // namespace zorv
