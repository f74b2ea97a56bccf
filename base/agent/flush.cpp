#include "base/agent/flush.h"

#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/own_computer.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/logger.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/setting.h"
#include "base/host/config_scripts.h"
#include "base/nameservice/population.h"
#include "base/rights/reload.h"
#include "base/zones/hierarchy_reader.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr char REQUIRED_SETTING[] = "cache.flush";

void saveRequired(std::string_view value) {
    saveSetting(REQUIRED_SETTING, value, SettingAccess::open, /*retryOnFailure=*/true);
}

// Whether a controller answers right now. This sends a request, because an idle binding doesn't
// notice that its controller is gone.
bool canRefill() {
    try {
        return isConnected() && isUsable(dcBinding()->fetch({}, CacheOps::none));
    } catch (const ZORVException&) {
        return false;
    }
}

// The agent has the zones and its computer in memory and would not read their objects again, but
// its next start may find no controller and needs them in the cache.
void cacheZones() {
    try {
        cacheComputer();
        readZoneChain(getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL));
    } catch (const ZORVException& e) {
        LOG(logger, INFO, "Cannot cache the zones after a flush: %s", e.what());
    }
}

void emptyCaches() {
    LOG(logger, DEBUG, "force flush all caches");
    {
        const Lock hold(ZorvCache::objectMutex());
        dcCache().flush(ZorvCache::Force::yes);
        gcCache().flush(ZorvCache::Force::yes);
    }
    saveRequired("");
    cacheZones();
    sam::DeleteCache(sam::Reload::now, /*reloadFromAD=*/true);
    ScheduleBGIterationTask(DSObjectType_User);
    ReConfigSystemServices("flush", SpawnMode::start);
    LOG(logger, DEBUG, "force flush all caches finished");
}

// The queued flush. It is rescheduled until a controller answers.
class FlushAllCaches final : public RandomDelayQueueAble {
public:
    void run() override {
        m_isDone = !joinedDomain() || isShuttingDown();
        if (m_isDone || !canRefill()) return;
        m_isDone = true;
        emptyCaches();
    }
    std::string_view getKey() const override { return "FlushAllCaches"; }
    bool allowDeDup() const override { return true; }
    bool isPeriodic() const override { return !m_isDone; }
    void reschedule() override { setDelay(monotonicNow() + RETRY_INTERVAL); }

private:
    static constexpr std::chrono::seconds RETRY_INTERVAL{10};

    bool m_isDone = false;
};

}  // namespace

void flushAllCaches() {
    if (!canRefill())
        throw TryAgainException(
            "Not flushing the caches because the system is in disconnected mode");
    emptyCaches();
}

void ScheduleBGAllCacheFlush() {
    const std::shared_ptr<TimeQueue> queue = getTimeQueue("bg-SECOND");
    if (!queue) return;
    try {
        LOG(logger, DEBUG, "schedule background all caches flush");
        queue->post(std::make_shared<FlushAllCaches>());
    } catch (const EndOfFileException&) {
        // The queue shuts down.
    } catch (const std::exception& e) {
        LOG(logger, WARN, "schedule background all caches flush failed: %s", e.what());
    }
}

void requireCacheFlush() { saveRequired("yes"); }

bool isCacheFlushRequired() { return !loadSettingWithDefault(REQUIRED_SETTING, "").empty(); }

}  // namespace zorv
