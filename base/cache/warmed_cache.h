// Detects a cache flush during a bulk load. Such a load first puts the zone data into the cache and
// then prepares objects with `CacheOps::prepareFromCache`. After a flush in between, the objects
// would wrongly seem to have no zone data.
#pragma once

#include <cstdint>
#include <optional>

namespace zorv {

// Create one on the stack before fetching the zone data, and keep it until the objects have been
// fetched.
class WarmedCache final {
public:
    WarmedCache();
    ~WarmedCache();
    WarmedCache(const WarmedCache&) = delete;
    WarmedCache& operator=(const WarmedCache&) = delete;

    // Whether a cache was emptied since the calling thread created its innermost WarmedCache.
    static bool isLost();
    // Records that a cache is being emptied. The caller holds `ZorvCache::objectMutex`.
    static void noteFlush();

private:
    const std::optional<uint64_t> m_outer;
};

}  // namespace zorv
