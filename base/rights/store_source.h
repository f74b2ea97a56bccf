// Decides from where a build reads each part of a store: from the object cache when the store's
// change times are the same as at the last build, and otherwise from the directory. The times are
// only compared for equality, since they come from other hosts' clocks and arrive by replication.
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

// Calls `visit` for each object of a one-level search. Throws when the search fails, when the agent
// shuts down, and when `ops` demands the directory's answer but the controller was lost.
void forEachChild(SearchRequest request, CacheOps ops, const std::function<void(ADObject&)>& visit);

// Returns the DN of the child of `parent` whose cn is `prefix` followed by the parent's cn.
std::string childContainerDN(std::string_view prefix, const ADObject& parent);

}  // namespace zorv::sam
