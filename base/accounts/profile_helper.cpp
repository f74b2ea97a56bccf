#include "base/accounts/profile_helper.h"

#include <atomic>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/zones/ext_attr_map.h"

namespace zorv {
namespace {

LogCategory logger("base.objecthelper.localacct");

std::atomic<time_t> allExpiredTime{0};

std::vector<std::string> withExtended(std::string_view first,
                                      std::initializer_list<const ExtAttrMap*> maps) {
    std::vector<std::string> names{std::string(first)};
    for (const ExtAttrMap* map : maps)
        names.insert(names.end(), map->attributeNames().begin(), map->attributeNames().end());
    return names;
}

// Returns false when neither profile has the attribute.
bool inherit(const ADObject& target, const ADObject& source, const std::string& name) {
    const bool needsValue = name != PN::ZORV_MEMBERS;
    if (target.attributeExists(name, needsValue)) return true;
    if (!source.attributeExists(name, needsValue)) return false;
    LOG(logger, TRACE, "Taking %s (%s) from depth %d", name.c_str(), source.getString(name).c_str(),
        source.getInt(PN::ZORV_DEPTH, -1));
    target[name] = source[name];
    return true;
}

}  // namespace

LocalAccountObjectHelper::LocalAccountObjectHelper(std::string_view category,
                                                   std::string_view guidNamespace, Names required,
                                                   Names optional)
    : ObjectHelper(category, "local"),
      m_namespace(guidNamespace),
      m_required(std::move(required)),
      m_optional(std::move(optional)) {}

LocalAccountObjectHelper& LocalAccountObjectHelper::forUsers() {
    static auto& helper = *new LocalAccountObjectHelper(
        AD_LOCAL_USER_CATEGORY, "cc64c168b9075b048a5bb8f7fdb7216c",
        {PN::ZORV_UNIXNAME, PN::ZORV_UID, PN::ZORV_GID, PN::ZORV_HOMEDIRECTORY, PN::ZORV_LOGINSHELL,
         PN::ZORV_STATE},
        withExtended(PN::ZORV_GECOS, {&ExtAttrMap::aixUserAttrs(), &ExtAttrMap::hpuxUserAttrs()}));
    return helper;
}

LocalAccountObjectHelper& LocalAccountObjectHelper::forGroups() {
    static auto& helper = *new LocalAccountObjectHelper(
        AD_LOCAL_GROUP_CATEGORY, "9ae722cc2fb6556f8f04c4731d5f7475",
        {PN::ZORV_UNIXNAME, PN::ZORV_GID, PN::ZORV_STATE},
        withExtended(PN::ZORV_MEMBERS, {&ExtAttrMap::aixGroupAttrs()}));
    return helper;
}

bool LocalAccountObjectHelper::expired(const ADObject& cached, CacheOps ops) {
    return ObjectHelper::expired(cached, ops) || isLocalAcctExpired(cached);
}

bool LocalAccountObjectHelper::mergeInheritableAttrs(const ADObject& target,
                                                     const ADObject& source) {
    bool complete = true;
    for (const Names* names : {&m_required, &m_optional})
        for (const std::string& name : *names) complete &= inherit(target, source, name);
    return complete;
}

void LocalAccountObjectHelper::removeRequiredAttrs(const ADObject& object) {
    for (const Names* names : {&m_required, &m_optional})
        for (const std::string& name : *names)
            if (name != PN::ZORV_MEMBERS) object.erase(name);
}

bool LocalAccountObjectHelper::hasRequiredAttrs(const ADObject& object) {
    return missingRequiredAttrs(object).empty();
}

std::string LocalAccountObjectHelper::missingRequiredAttrs(const ADObject& object) {
    std::string missing;
    for (const std::string& name : m_required)
        if (!object.hasValue(name)) missing += " " + name;
    return missing;
}

Guid LocalAccountObjectHelper::generateGuid(std::string_view name) const {
    return Guid::generateByName(m_namespace, name);
}

void LocalAccountObjectHelper::makeLocalAccountObject(const ADObject& profile) const {
    profile.setGuid(generateGuid(profile.getString(PN::ZORV_UNIXNAME)));
    profile[PN::ZORV_DN] =
        "CN=VELMORA LOCAL ACCOUNT,CN=" + category() + "," + DN::dnFromDomain(joinedDomainName());
    profile[PN::ZORV_OBJECTCATEGORY] = category();
    profile[PN::ZORV_FAKEOBJECT] = true;
    profile[PN::ZORV_SERVER] = "localhost";
}

void SetAllLocalAcctExpired(time_t time) {
    LOG(logger, DEBUG, "Setting local account cache expired %s", timeToString(time).c_str());
    allExpiredTime = time;
    saveSetting("local.account.expired", "expired", SettingAccess::open, true, true);
}

bool isLocalAcctExpired(const ADObject& cached) {
    if (cached.getAcquired() >= allExpiredTime) return false;
    LOG(logger, TRACE, "Must refresh local account object: %s", cached.dn().c_str());
    return true;
}

}  // namespace zorv
