// Finds the authorization stores in the directory. Below each zone stands a container
// "Authorization", and in it the store: the application "SystemAuthorization".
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

// Asks the directory even when the cached copy is young, and caches the answer.
inline constexpr CacheOps directoryOps = without(refreshOps, CacheOps::read);

// The store of one zone.
struct ZoneStore {
    std::string zoneDN{};
    std::string zoneName{};
    ADObject store{nullptr};
    StoreTimes times{};
    // The scopes whose assignments hold on this host, besides those of the store itself.
    std::set<std::string> scopeNames{};
    // The zone names a parent zone that was deleted or that this host may not read.
    bool parentIsMissing = false;
};
using ZoneStores = std::vector<ZoneStore>;

// Returns the object of the joined zone, with the DN that it has now even if the zone was renamed.
// Returns a null object for a host without a zone. Throws NotFoundException when the zone is gone.
ADObject currentJoinedZone();

// The binding for the domain of a DN. Throws BadDataException when this process has no agent.
BindingPtr getStoreBinding(std::string_view dn);

// The search for the store of a zone.
SearchRequest storeSearch(std::string_view zoneDN);
// Throws NotFoundException when the zone has no store.
ZoneStore OpenStore(const std::string& zoneDN, CacheOps ops, ZoneStyle style);
// The stores of the joined zone and, if that is hierarchical, of its parents, the topmost first.
// Their times are the directory's own while it can be reached.
ZoneStores openStoresInTree(ZoneStyle style);

// The times of several stores by zone DN, and the same as text with a line for each store.
using TimesByZone = std::map<std::string, StoreTimes>;
TimesByZone timesOf(const ZoneStores& stores);
std::string timesToText(const TimesByZone& times);
TimesByZone timesFromText(std::string_view text);

}  // namespace zorv::sam
