/*
 * Decides when the cache is loaded and what the rest of the process learns of it. Direct and
 * queued loads meet in loadSamAndReload, which checks that authorization is on, takes the build
 * lock or gives up as busy, records whether the load fell short and then calls the slot. Queued
 * tasks don't wait for the lock but queue themselves again when it is taken. DeleteCache either
 * forces such a load or removes the file and closes the idle readers.
 */
#include "base/rights/reload.h"

#include <atomic>

#include "base/directory/thread_work.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/runqueue.h"
#include "base/rights/enabled.h"
#include "base/rights/load.h"
#include "base/rights/reader_pool.h"
#include "base/rights/rights.h"
#include "base/rights/slots.h"
#include "safe/replace_file.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");
LogCategory markerLogger("sam.loader.marker");

// How long a forced load waits for the one that runs.
constexpr std::chrono::minutes LONGEST_LOAD{30};
// When a background load that met a running one tries again.
constexpr std::chrono::seconds BUSY_RETRY_DELAY{30};

std::atomic<bool> lastLoadFellShort{false};

// Never waits for another load: the other tasks of its queue would wait with it.
class CacheReload final : public RandomDelayQueueAble {
public:
    // The id contains both flags, so a forced and an unforced reload from the same caller are
    // different tasks to the queue. `wait` is overridden here whatever the caller asked for.
    CacheReload(std::string_view key, LoadOptions options)
        : m_caller(key),
          m_id(VS("xrCacheReload: %s force:%d reloadFromAD:%d", m_caller.c_str(), options.force,
                  options.reloadFromAD)),
          m_options{.force = options.force, .reloadFromAD = options.reloadFromAD, .wait = false} {}

    void run() override {
        // Only `busy` is tried again; a failed load is left to the next request. The retry passes
        // the bare caller name, from which the new task builds the same id.
        if (loadSamAndReload(m_options) == LoadResult::busy)
            ScheduleBGRefresh(m_caller, BUSY_RETRY_DELAY, m_options);
    }
    std::string_view getKey() const override { return m_id; }
    bool allowDeDup() const override { return true; }

private:
    // Must stay declared before `m_id`, whose initializer reads it.
    const std::string m_caller;
    const std::string m_id;
    const LoadOptions m_options;
};

// The lock is not used here; the parameter makes callers hold it for the whole load.
LoadResult loadWith(const BuildLock& lock, ZoneStyle style, LoadOptions options) {
    return loadSam(lock, style, options) ? LoadResult::installed : LoadResult::notNeeded;
}

LoadResult takeTurnAndLoad(ZoneStyle style, LoadOptions options) {
    LOG(markerLogger, DEBUG, "ping reloading, force=%d, reloadFromAD=%d", options.force,
        options.reloadFromAD);
    // Taken before the first try for the lock, so that a file installed during the wait shows as a
    // changed stamp.
    const auto before = stampOf(XR_CACHE_PATH);
    if (const auto lock = BuildLock::tryAcquire()) {
        LOG(markerLogger, DEBUG, "ping no active loaders");
        return loadWith(*lock, style, options);
    }
    // A background thread doesn't wait even when the options allow it.
    const bool inBackground = !options.wait || threadWork().isBackgroundThread;
    if (!options.force || inBackground) {
        LOG(markerLogger, DEBUG,
            "ping active loaders found: %sforce to update or bgWorker(%d) skipping.",
            options.force ? "" : "not ", inBackground);
        return LoadResult::busy;
    }
    LOG(markerLogger, DEBUG, "ping active loaders found, waiting");
    // Only forced loads that may wait get here. If the file has changed meanwhile, `force` takes
    // the value of `reloadFromAD`: with force=1 and reloadFromAD=0 the load goes on unforced and
    // may end as `notNeeded`, while with reloadFromAD=1 it stays forced.
    const BuildLock lock = BuildLock::acquire(Deadline::after(LONGEST_LOAD));
    LOG(markerLogger, DEBUG, "ping active loaders found, done");
    // The other load has done the work, unless it could take from the object cache what this one
    // must read from the directory.
    if (stampOf(XR_CACHE_PATH) != before) options.force = options.reloadFromAD;
    return loadWith(lock, style, options);
}

LoadResult loadIfEnabled(LoadOptions options) {
    // Outside the try block, so a failure to find out whether authorization is on reaches the
    // caller instead of becoming `failed`.
    const auto style = enabledZoneStyle(StoreFlag::current);
    if (!style) return LoadResult::notNeeded;
    try {
        return takeTurnAndLoad(*style, options);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "The authorization store was not loaded, %s stays as it is: %s",
            XR_CACHE_PATH, e.what());
        return LoadResult::failed;
    }
}

}  // namespace

LoadResult loadSamAndReload(LoadOptions options) {
    const LoadResult result = loadIfEnabled(options);
    // Set before the slot is called, so that its handler already sees this load's outcome.
    // `notNeeded` clears the flag too. If loadIfEnabled throws, the flag keeps its old value and
    // the slot isn't called.
    lastLoadFellShort = result == LoadResult::busy || result == LoadResult::failed;
    rightsLoadedSlot()(options.reloadFromAD ? LoadCause::reloadFromAD : LoadCause::reload);
    return result;
}

bool cacheMayBeOutOfDate() { return lastLoadFellShort; }

void ScheduleBGRefresh(std::string_view key, std::chrono::seconds delay, LoadOptions options) {
    const auto queue = getTimeQueue(PN::BG_SECOND);
    if (!queue) return;
    LOG(markerLogger, DEBUG, "schedule background xr %sreload", options.force ? "force " : "");
    try {
        const auto task = std::make_shared<CacheReload>(key, options);
        // The queue takes a point in time on the monotonic clock, not a duration.
        task->setDelay(monotonicNow() + delay);
        queue->post(task);
    } catch (const std::exception& e) {
        LOG(markerLogger, DEBUG, "The reload was not queued: %s", e.what());
    }
}

void DeleteCache(Reload reload, bool reloadFromAD) {
    const LoadOptions options{.force = true, .reloadFromAD = reloadFromAD};
    if (reload == Reload::background)
        return ScheduleBGRefresh("SamLoader:DeleteCache", {}, options);
    // Keeps the default `wait`, so this can block for as long as LONGEST_LOAD. The result is
    // dropped here, but cacheMayBeOutOfDate still tells of a load that fell short.
    if (reload == Reload::now) {
        loadSamAndReload(options);
        return;
    }
    LOG(markerLogger, DEBUG, "deleting xr cache");
    if (const int error = removeFile(XR_CACHE_PATH))
        throw IOException(VS("Cannot remove %s: %s", XR_CACHE_PATH, safeStrerror(error).c_str()),
                          error);
    // Follows the removal, because a reader opened between an earlier call and the removal could
    // keep the deleted file's space in use from the pool.
    InternalReload();
}

int64_t GetCacheTime() {
    const int64_t time = GetDBTime().value_or(0);
    LOG(logger, DEBUG, "read XR DB timestamp: %s", timeToString(time).c_str());
    return time;
}

}  // namespace zorv::sam
