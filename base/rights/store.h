// Finds the authorization stores in the directory. Each zone has a child container "Authorization",
// which holds the store: the application object "SystemAuthorization".
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/directory/caching_binding.h"
#include "base/rights/answers.h"
#include "base/rights/app_data.h"

namespace zorv::sam {

// The cache flags that always ask the directory, and cache its answer.
inline constexpr CacheOps directoryOps = without(refreshOps, CacheOps::read);

// The store of one zone.
struct ZoneStore {
    std::string zoneDN{};
    std::string zoneName{};
    ADObject store{nullptr};
    StoreTimes times{};
    // The scopes whose assignments apply on this host, in addition to the store's own assignments.
    std::set<std::string> scopeNames{};
    // The zone names a parent zone that was deleted or that this host may not read.
    bool parentIsMissing = false;
};
using ZoneStores = std::vector<ZoneStore>;

// Returns the object of the joined zone, with the DN that it has now even if the zone was renamed.
// Returns a null object for a host without a zone. Throws NotFoundException when the zone is gone.
ADObject currentJoinedZone();

// Returns the binding for the domain of `dn`. Throws BadDataException in a process without an
// agent.
BindingPtr getStoreBinding(std::string_view dn);

// Returns the search request that finds the store of a zone.
SearchRequest storeSearch(std::string_view zoneDN);
// Reads a zone's store and its change times. Throws NotFoundException when the zone has no store.
ZoneStore OpenStore(const std::string& zoneDN, CacheOps ops, ZoneStyle style);
// Opens the stores of the joined zone and, if it is hierarchical, of its parents, the topmost
// first. The change times are read from the directory whenever it is reachable.
ZoneStores openStoresInTree(ZoneStyle style);

// The change times of several stores by zone DN. Their text form has one line for each store.
using TimesByZone = std::map<std::string, StoreTimes>;
TimesByZone timesOf(const ZoneStores& stores);
std::string timesToText(const TimesByZone& times);
TimesByZone timesFromText(std::string_view text);

}  // namespace zorv::sam
