// The keys under which users and groups are indexed; docs/users.md lists them.
#include <cstdio>

#include "base/directory/caches.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/users/unix_object_helper.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper");

// No Unix name has a colon, so none can pass for one of these keys.
constexpr std::string_view SAM_PREFIX = "~:SAM:";
constexpr std::string_view UPN_PREFIX = "~:UPN:";

// The first cached object from `entry` on that still has the key under which it is indexed.
template <class KeyOf>
ADObject firstCached(GuidIndex& index, std::optional<GuidIndex::Entry> entry, std::string& key,
                     const KeyOf& keyOf) {
    for (; entry; entry = index.next(key)) {
        key = std::move(entry->key);
        if (key.starts_with(SAM_PREFIX) || key.starts_with(UPN_PREFIX)) continue;
        const ADObject object = dcCache().fetch(entry->guid);
        if (isUsable(object) && keyOf(object) == key) return object;
        LOG(logger, TRACE, "guid %s not found in cache for user/group name %s",
            entry->guid.toString().c_str(), key.c_str());
    }
    return nullptr;
}

}  // namespace

std::string UnixObjectHelper::samKey(std::string_view qualifiedName) {
    return std::string(SAM_PREFIX) + upper(qualifiedName);
}

std::string UnixObjectHelper::upnKey(std::string_view principalName) {
    return std::string(UPN_PREFIX) + upper(principalName);
}

std::string UnixObjectHelper::qualifiedAccountName(const ADObject& object) {
    const std::string account = object.getString(PN::AD_SAMACCOUNTNAME);
    return account.empty() ? account : account + "@" + DN::domainFromDN(object.dn());
}

bool UnixObjectHelper::indexesUpns() {
    return Props().getBool(PN::QUORAD_CACHE_UPN_INDEX, defaults::QUORAD_CACHE_UPN_INDEX);
}

bool UnixObjectHelper::isUnixName(std::string_view key) const {
    return !key.starts_with(SAM_PREFIX) && !key.starts_with(UPN_PREFIX);
}

std::string UnixObjectHelper::idKey(const ADObject& object) const {
    const std::optional<uint32_t> id = getUnixId(object, m_kind.idAttribute);
    return id ? std::to_string(*id) : "";
}

std::vector<std::string> UnixObjectHelper::nameKeys(const ADObject& object, bool withUpn) const {
    std::vector<std::string> keys = directoryKeys(object, withUpn);
    std::string unixName = getUnixName(object);
    if (!unixName.empty() && isUnixName(unixName)) keys.push_back(std::move(unixName));
    return keys;
}

void UnixObjectHelper::index(const ADObject& object) {
    const Guid guid = cacheKey(object);
    if (const std::string id = idKey(object); !id.empty()) idIndex().put(id, guid);
    for (const std::string& key : nameKeys(object, indexesUpns())) {
        LOG(logger, TRACE, "Create index for %s - %s", object.dn().c_str(), key.c_str());
        nameIndex().put(key, guid);
    }
}

void UnixObjectHelper::clearIndexes(const ADObject& object) {
    LOG(logger, TRACE, "clearIndexes %s", object.dn().c_str());
    const Guid guid = cacheKey(object);
    if (const std::string id = idKey(object); !id.empty()) idIndex().erase(id, guid);
    // The UPN key may be from a time when the configuration asked for it.
    constexpr bool WITH_UPN = true;
    for (const std::string& key : nameKeys(object, WITH_UPN)) nameIndex().erase(key, guid);
}

void UnixObjectHelper::clearAllIndexes() {
    const Lock hold(ZorvCache::objectMutex());
    idIndex().clear();
    nameIndex().clear();
    invalidateIteration();
}

bool UnixObjectHelper::indexChanged(const ADObject& previous, const ADObject& fresh) const {
    const bool withUpn = indexesUpns();
    const bool changed = cacheKey(previous) != cacheKey(fresh) || idKey(previous) != idKey(fresh) ||
                         nameKeys(previous, withUpn) != nameKeys(fresh, withUpn);
    LOG(logger, TRACE, "indexing for %s changed? %s", fresh.dn().c_str(), changed ? "YES" : "NO");
    return changed;
}

void UnixObjectHelper::printIndexStats() {
    std::printf("%s nameIndex:%zu idIndex:%zu\n", m_kind.className, nameIndex().size(),
                idIndex().size());
}

std::optional<Guid> UnixObjectHelper::indexInPreferredDomains(
    std::string_view name, std::string (*makeKey)(std::string_view)) const {
    if (name.find('@') != name.npos) return std::nullopt;
    const ValueListPtr domains = Props().getValueList(PN::QUORAD_PREFERRED_LOGIN_DOMAINS);
    if (domains->empty()) return std::nullopt;
    for (const std::string& domain : *domains) {
        const std::string qualified = std::string(name) + "@" + domain;
        const Guid guid = nameIndex().get(makeKey(qualified));
        if (guid.isNull()) continue;
        LOG(logger, DEBUG, "Found GUID <%s> in the cache, for the preferred login domain user %s",
            guid.toString().c_str(), qualified.c_str());
        return guid;
    }
    return Guid();
}

Guid UnixObjectHelper::indexOf(std::string_view name) const {
    if (indexesUpns())
        if (const auto guid = indexInPreferredDomains(name, upnKey)) return *guid;
    const Guid guid = nameIndex().get(name);
    return guid.isNull() && name.find('@') != name.npos ? nameIndex().get(samKey(name)) : guid;
}

Guid UnixObjectHelper::indexOfAccount(std::string_view account, std::string_view domain) const {
    return nameIndex().get(samKey(std::string(account) + "@" + std::string(domain)));
}

ADObject UnixObjectHelper::getFirstByID(std::string& key) const {
    return firstCached(idIndex(), idIndex().first(), key, [&](auto& next) { return idKey(next); });
}

ADObject UnixObjectHelper::getNextByID(std::string& key) const {
    return firstCached(idIndex(), idIndex().next(key), key,
                       [&](auto& next) { return idKey(next); });
}

ADObject UnixObjectHelper::getFirstByName(std::string& key) const {
    return firstCached(nameIndex(), nameIndex().first(), key, getUnixName);
}

ADObject UnixObjectHelper::getNextByName(std::string& key) const {
    return firstCached(nameIndex(), nameIndex().next(key), key, getUnixName);
}

}  // namespace zorv
