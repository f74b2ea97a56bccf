// The job that refreshes an expired list in the background.

#include <map>

#include "base/cache/marker_object_helper.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/find.h"
#include "base/directory/outages.h"
#include "base/directory/thread_work.h"
#include "base/foundation/logger.h"
#include "base/foundation/runqueue.h"
#include "base/membership/batches.h"
#include "base/nameservice/list_markers.h"
#include "base/nameservice/population.h"
#include "base/nameservice/session_data.h"
#include "base/rights/reload.h"

namespace zorv {

namespace {

LogCategory sessionLogger("quorad.session");
LogCategory logger("quorad.session.populate");

// When a refresh tries again that met a running load of the roles, or left the list expired.
constexpr std::chrono::seconds RETRY_DELAY{30};

// How long a list that stays expired is left alone. While a domain with users of the zone is down,
// no refresh makes the list whole, and each listing asks for one. So the pauses get longer, up to
// the age at which a whole list expires. There is no pause while the joined domain is down, since a
// refresh then costs nothing, and is due once that domain is back. Only the threads of "bg-SECOND"
// use this.
class Pause final {
public:
    bool isOver() const { return monotonicNow() >= m_end; }
    void begin() {
        const std::chrono::seconds longest(MarkerObjectHelper::instance().getExpireAge());
        m_length = std::min(std::max(RETRY_DELAY, 2 * m_length), longest);
        m_end = monotonicNow() + m_length;
    }

private:
    std::chrono::seconds m_length{};
    Clock::Monotonic m_end{};
};

std::map<std::string, Pause>& pauses() {
    static auto& byMarker = *new std::map<std::string, Pause>;
    return byMarker;
}

class IterationRefresh final : public RandomDelayQueueAble {
public:
    explicit IterationRefresh(DSObjectType type)
        : m_type(type), m_key(searchMarkerKey(type)), m_id("IterationRefresh:" + m_key) {}

    std::string_view getKey() const override { return m_id; }
    bool allowDeDup() const override { return true; }

    void run() override {
        if (!joinedDomain() || isShuttingDown()) return;
        const MarkerStatus status = checkSearchMarker(m_type);
        if (status == MarkerStatus::Valid) return;
        Pause& pause = pauses()[m_key];
        if (status == MarkerStatus::Expired && !pause.isOver()) return;
        const ScopedThreadFlag background(threadWork().backgroundRefresh);
        const ScopedThreadFlag manyUsers(threadWork().readsManyUsers);
        LOG(logger, DEBUG, "Background cache population of %s starting...",
            getObjectTypeName(m_type).c_str());
        try {
            if (fetchList(status)) refetchExpired();
        } catch (const std::exception& error) {
            LOG(logger, DEBUG, "Background cache population of %s failed: %s", m_key.c_str(),
                error.what());
        }
        LOG(logger, DEBUG, "Background cache population of %s finished", m_key.c_str());
        if (checkSearchMarker(m_type) != MarkerStatus::Expired)
            pauses().erase(m_key);
        else if (!m_isPostponed && isConnected())
            pause.begin();
    }

private:
    // Returns whether there is a list whose objects may have expired. An earlier list is one also
    // when it could not be fetched again, for instance because a domain that we trust is down.
    bool fetchList(MarkerStatus status) {
        if (listingHelper(m_type)) {
            const bool hasList = status == MarkerStatus::Expired;
            if (hasList && m_type != DSObjectType_Group && !reloadRoles()) return false;
            return populateCache(m_type) || hasList;
        }
        SessionData session;
        session.startLevel(m_type, 0, CacheOps::store);
        while (!session.nextItem(m_type).isNull()) throwIfShuttingDown();
        return true;
    }

    bool reloadRoles() {
        const bool force = Props().getBool(PN::QUORAD_ITERATION_REFRESH_XR_FORCE, true);
        LOG(logger, DEBUG,
            "Marker expired: need to force refresh of xr.cache before iteration - %s ...",
            boolToString(force).c_str());
        const sam::LoadResult result = sam::loadSamAndReload({.force = force, .wait = false});
        if (result == sam::LoadResult::failed)
            throw TryAgainException("The roles cannot be loaded");
        if (result != sam::LoadResult::busy) return true;
        LOG(logger, DEBUG,
            "There are active loaders (opt=1) - Reschedule iteration refresh to run in 30s. ");
        ScheduleBGIterationTask(m_type, RETRY_DELAY);
        m_isPostponed = true;
        return false;
    }

    // An object that has left the zone was not fetched with the list, and leaves the cache here.
    void refetchExpired() const {
        LOG(logger, DEBUG, "Background cache refetching user/groups...");
        const AttrList attributes = getAttributesForCategory(getCategoryForType(m_type));
        SessionData session;
        for (ADObject item(nullptr); !(item = session.nextItem(m_type)).isNull();) {
            throwIfShuttingDown();
            if (!ADObjectHelper::instance().expired(item, defaultOps)) continue;
            try {
                find(cacheKey(item), *attributes, defaultOps);
            } catch (const ZORVException& error) {
                if (!isOtherDomainsFailure(error)) throw;
            }
        }
    }

    const DSObjectType m_type;
    const std::string m_key;
    const std::string m_id;
    bool m_isPostponed = false;
};

}  // namespace

bool ScheduleBGIterationTask(DSObjectType type, std::chrono::seconds delay) {
    const std::shared_ptr<TimeQueue> queue = getTimeQueue("bg-SECOND");
    if (!queue) return false;
    const std::string name = getObjectTypeName(type);
    LOG(logger, DEBUG, "Schedule bg IterationRefresh:%s.", name.c_str());
    try {
        const auto job = std::make_shared<IterationRefresh>(type);
        job->setDelay(monotonicNow() + delay);
        queue->post(job);
    } catch (const EndOfFileException&) {
        // The queue shuts down.
    } catch (const std::exception& error) {
        LOG(sessionLogger, ERROR, "Failed to schedule IterationRefresh:%s:%s", name.c_str(),
            error.what());
    }
    return true;
}

}  // namespace zorv
