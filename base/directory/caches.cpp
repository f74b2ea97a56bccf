#include "base/directory/caches.h"

#include "base/cache/no_cache_mode.h"
#include "base/directory/ad_object_helper.h"

namespace zorv {

ZorvCache& dcCache() {
    static auto& cache =
        *new ZorvCache(std::string(CACHE_DIRECTORY) + "dc.cache", &ADObjectHelper::instance());
    return cache;
}

ZorvCache& gcCache() {
    static auto& cache =
        *new ZorvCache(std::string(CACHE_DIRECTORY) + "gc.cache", &GCObjectHelper::instance());
    return cache;
}

void openCaches() {
    // The two share an index, so a repair must know both.
    dcCache();
    gcCache();
    NoCacheMode::reset();
    claimCacheFiles();
    ZorvCache::repairIndexes();
}

void closeCaches() {
    // The lock ensures that no object is half stored when the files are closed.
    const Lock hold(ZorvCache::objectMutex());
    closeCacheFiles();
}

}  // namespace zorv
