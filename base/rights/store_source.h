// Reads the parts of the stores for one build, each from where it is known to be current: from the
// object cache when the store's times are still those of the cached objects, else from the
// directory. Times are only ever compared for equality, since they come from other clocks than
// this host's and arrive by replication.
#pragma once

#include <functional>

#include "base/rights/store.h"

namespace zorv::sam {

enum class StorePart { rights, roles, computerRoles, assignments };

class StoreSource final {
public:
    // `cachedTimes` are the stores' times at the last build that filled the object cache.
    StoreSource(const ZoneStores& stores, TimesByZone cachedTimes, bool fromAD);

    CacheOps DecideCacheops(const ZoneStore& zone, StorePart part) const;

private:
    const TimesByZone m_cachedTimes;
    const bool m_fromAD;
};

// Calls `visit` for each object of a one-level search. Throws when the answer is not whole, when it
// had to come from the directory and may not have, and when the agent shuts down.
void forEachChild(SearchRequest request, CacheOps ops, const std::function<void(ADObject&)>& visit);

// The DN of the container in which `parent` keeps one kind of its objects.
std::string childContainerDN(std::string_view prefix, const ADObject& parent);

}  // namespace zorv::sam
