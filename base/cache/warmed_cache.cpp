#include "base/cache/warmed_cache.h"

#include <atomic>
#include <utility>

#include "base/cache/zorv_cache.h"

namespace zorv {

namespace {

std::atomic<uint64_t> flushes;
thread_local std::optional<uint64_t> flushesAtStart;

// Waits for a flush that is under way.
uint64_t countFlushes() {
    const Lock hold(ZorvCache::objectMutex());
    return flushes;
}

}  // namespace

WarmedCache::WarmedCache() : m_outer(std::exchange(flushesAtStart, countFlushes())) {}

WarmedCache::~WarmedCache() { flushesAtStart = m_outer; }

bool WarmedCache::isLost() { return flushesAtStart && *flushesAtStart != flushes; }

void WarmedCache::noteFlush() { ++flushes; }

}  // namespace zorv
