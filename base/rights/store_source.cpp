#include "base/rights/store_source.h"

#include <algorithm>

#include "base/directory/paged_search_data.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/ldap/names.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

constexpr unsigned PAGE_SIZE = 500;
constexpr CacheOps CACHED_OPS = CacheOps::read | CacheOps::store | CacheOps::neverExpire;

// For each StorePart, the times that tell of its changes.
constexpr struct {
    const char* names;
    int64_t StoreTimes::*own;
    int64_t StoreTimes::*other;
} PART_TIMES[] = {
    {"_rightTime", &StoreTimes::rights, &StoreTimes::rights},
    {"_roleTime, _rightTime", &StoreTimes::roles, &StoreTimes::rights},
    {"_asgTime", &StoreTimes::assignments, &StoreTimes::assignments},
    {"_asgTime, _roleTime", &StoreTimes::assignments, &StoreTimes::roles},
};

// A child zone's roles and assignments name a parent's rights and roles by DN. When such an object
// or its zone is renamed, these values change although the child's times do not.
bool parentDefinitionsChanged(const ZoneStores& stores, const TimesByZone& cachedTimes) {
    return std::any_of(stores.begin(), stores.end() - 1, [&](const ZoneStore& parent) {
        const auto cached = cachedTimes.find(parent.zoneDN);
        return cached == cachedTimes.end() || cached->second.roles != parent.times.roles ||
               cached->second.rights != parent.times.rights;
    });
}

}  // namespace

StoreSource::StoreSource(const ZoneStores& stores, TimesByZone cachedTimes, bool fromAD)
    : m_cachedTimes(std::move(cachedTimes)),
      m_fromAD(fromAD || parentDefinitionsChanged(stores, m_cachedTimes)) {}

CacheOps StoreSource::DecideCacheops(const ZoneStore& zone, StorePart part) const {
    const auto& [names, own, other] = PART_TIMES[static_cast<size_t>(part)];
    const auto cached = m_cachedTimes.find(zone.zoneDN);
    const bool changed = cached == m_cachedTimes.end() || cached->second.*own != zone.times.*own ||
                         cached->second.*other != zone.times.*other;
    // A store that keeps no time never tells of a change.
    const bool doubtful = zone.times.*own == 0 && getStoreBinding(zone.zoneDN)->isAvailable();
    if (m_fromAD || changed || doubtful) {
        LOG(logger, DEBUG, "Refreshing %s", names);
        return directoryOps;
    }
    LOG(logger, DEBUG, "reading from cache %s", names);
    return CACHED_OPS;
}

void forEachChild(SearchRequest request, CacheOps ops,
                  const std::function<void(ADObject&)>& visit) {
    request.scope = Scope::oneLevel;
    const BindingPtr binding = getStoreBinding(request.base);
    LdapPagedSearchData2 search(PAGE_SIZE, binding, request, ops);
    for (;;) {
        if (isShuttingDown()) throw SystemException("shutting down");
        ADObject object = search.nextObject();
        if (object.isNull()) break;
        visit(object);
    }
    // A binding that has lost its controller answers from the cache.
    if (!has(ops, CacheOps::read)) binding->unexpectedDisconnectCheck();
}

std::string childContainerDN(std::string_view prefix, const ADObject& parent) {
    const std::string name = std::string(prefix) + parent.getString(PN::AD_CN);
    return makeChildDN(parent.dn(), DN::escapeDNString(name), PN::AD_CN);
}

}  // namespace zorv::sam
