// Tells whether what a thread has put into the caches for `CacheOps::prepareFromCache` can still be
// there. After a flush, zone data that is merely missing from the cache would pass for none.
#pragma once

#include <cstdint>
#include <optional>

namespace zorv {

// Stands in the scope in which a thread first fetches zone data and then the objects that need it.
class WarmedCache final {
public:
    WarmedCache();
    ~WarmedCache();
    WarmedCache(const WarmedCache&) = delete;
    WarmedCache& operator=(const WarmedCache&) = delete;

    // Whether a cache was emptied since the calling thread's innermost WarmedCache began.
    static bool isLost();
    // For the cache that is emptied, while it holds `ZorvCache::objectMutex`.
    static void noteFlush();

private:
    const std::optional<uint64_t> m_outer;
};

}  // namespace zorv
