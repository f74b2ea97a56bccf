#include "base/cache/cached_object_helper.h"

#include <algorithm>
#include <cstdio>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"

namespace zorv {

namespace {

std::string keyOf(const SID& sid) { return lower(sid.toDN()); }

std::vector<SID> formerSids(const ADObject& object) {
    std::vector<SID> sids;
    if (!object.attributeExists(PN::AD_SIDHISTORY)) return sids;
    for (const std::string& value : object[PN::AD_SIDHISTORY])
        if (SID sid(value); !sid.empty()) sids.push_back(std::move(sid));
    return sids;
}

std::vector<std::string> keysOf(const ADObject& object) {
    std::vector<std::string> keys;
    if (object.hasValue(PN::ZORV_ALTKEY)) return keys;
    const std::string dn = object.getString(PN::ZORV_DN);
    if (!dn.empty() && CachedObjectHelper::isIndexableDn(dn)) keys.push_back(lower(dn));
    // A foreign security principal has the SID of a user in another forest. That SID must keep
    // leading to the user.
    const SID sid = object.sid();
    if (!sid.empty() && object.category() != PN::AD_FOREIGN_SECURITY_PRINCIPAL)
        keys.push_back(keyOf(sid));
    for (const SID& former : formerSids(object)) keys.push_back(keyOf(former));
    return keys;
}

}  // namespace

CachedObjectHelper::CachedObjectHelper(std::string_view indexName, std::string_view ageSuffix)
    : ObjectHelper({}, ageSuffix), m_dnIndex(indexName) {}

void CachedObjectHelper::index(const ADObject& object) {
    for (const std::string& key : keysOf(object)) m_dnIndex.put(key, object.guid());
}

void CachedObjectHelper::clearIndexes(const ADObject& object) {
    for (const std::string& key : keysOf(object)) m_dnIndex.erase(key, object.guid());
}

void CachedObjectHelper::clearAllIndexes() { m_dnIndex.clear(); }

bool CachedObjectHelper::checkIndexed(const ADObject& object) {
    if (!object.isIndexed()) return false;
    const std::vector<std::string> keys = keysOf(object);
    return !keys.empty() && std::ranges::all_of(keys, [&](const std::string& key) {
        return m_dnIndex.get(key) == object.guid();
    });
}

void CachedObjectHelper::printIndexStats() { printf("dnIndex:%zu\n", m_dnIndex.size()); }

Guid CachedObjectHelper::indexOf(std::string_view name) {
    if (name.starts_with("<GUID=")) {
        try {
            return Guid::fromExtendedDN(name);
        } catch (const BadDataException&) {
            return {};
        }
    }
    return m_dnIndex.get(lower(name));
}

Guid CachedObjectHelper::indexOfSid(const SID& sid) {
    return sid.empty() ? Guid() : m_dnIndex.get(keyOf(sid));
}

bool CachedObjectHelper::isIndexableDn(std::string_view dn) {
    return std::ranges::none_of(
        std::array{PN::NEGATIVE_RESPONSE_DN, PN::MARKER_DN, PN::LOCAL_ACCOUNT_DN},
        [&](const char* part) { return dn.find(part) != dn.npos; });
}

bool CachedObjectHelper::hasSid(const ADObject& object, const SID& sid) {
    return object.sid() == sid || std::ranges::count(formerSids(object), sid) > 0;
}

}  // namespace zorv
