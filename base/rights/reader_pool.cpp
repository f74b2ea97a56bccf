/*
 * Hands out cache readers and takes them back through one process-wide list behind a mutex.
 * GetReader stamps the file, drops pooled readers with another stamp and opens a new reader only
 * when none fits. ReleaseReader takes readers back without checking them, so staleness is judged
 * at the next handout.
 */
#include "base/rights/reader_pool.h"

#include <mutex>
#include <vector>

#include "base/foundation/logger.h"

namespace zorv::sam {
namespace {

LogCategory logger("xr.interface");

constexpr size_t MAX_IDLE_READERS = 5;

// Readers are closed outside the mutex.
struct Pool {
    std::mutex mutex;
    std::vector<std::unique_ptr<SamReader>> idle;
};

Pool& pool() {
    // Never deleted, so a thread still running at process exit can't meet a destroyed mutex.
    static auto& instance = *new Pool;
    return instance;
}

std::unique_ptr<SamReader> takeIdleReader() {
    const std::lock_guard hold(pool().mutex);
    if (pool().idle.empty()) return nullptr;
    auto reader = std::move(pool().idle.back());
    pool().idle.pop_back();
    return reader;
}

}  // namespace

std::unique_ptr<SamReader> GetReader() {
    LOG(logger, TRACE, "samreader GetReader : %zu", idleReaderCount());
    const auto generation = stampOf(XR_CACHE_PATH);
    // Without a file the stamp is empty and equals no reader's, so the loop drains the pool before
    // null is returned.
    while (auto reader = takeIdleReader())
        if (reader->generation == generation) return reader;
    if (!generation) return nullptr;

    LOG(logger, TRACE, "samreader GetReader get new");
    try {
        // Should the file be replaced just now, the reader passes for an old one and serves once.
        return std::unique_ptr<SamReader>(new SamReader{
            *generation, XRDataReader(XRCache::Open(XR_CACHE_PATH, XRCache::Mode::readOnly))});
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Cannot read %s: %s", XR_CACHE_PATH, e.what());
        return nullptr;
    }
}

void ReleaseReader(std::unique_ptr<SamReader> reader) {
    // idleReaderCount locks the same non-recursive mutex, so it must be called before `hold`
    // exists.
    LOG(logger, TRACE, "samreader ReleaseReader : %zu", idleReaderCount());
    const std::lock_guard hold(pool().mutex);
    // A surplus reader is closed with the parameter, which outlives `hold`.
    if (pool().idle.size() < MAX_IDLE_READERS) pool().idle.push_back(std::move(reader));
}

void InternalReload() {
    LOG(logger, TRACE, "samreader InternalReload : %zu", idleReaderCount());
    // Declared before `hold` and so destroyed after it, which closes the readers once the mutex is
    // free.
    std::vector<std::unique_ptr<SamReader>> readers;
    const std::lock_guard hold(pool().mutex);
    readers.swap(pool().idle);
}

size_t idleReaderCount() {
    const std::lock_guard hold(pool().mutex);
    return pool().idle.size();
}

}  // namespace zorv::sam
