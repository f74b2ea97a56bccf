#include "base/nameservice/population.h"

#include "base/cache/no_cache_mode.h"
#include "base/directory/bindings.h"
#include "base/directory/thread_work.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/exception.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/nameservice/list_markers.h"
#include "base/nameservice/zone_population.h"
#include "base/rights/reload.h"
#include "base/users/unix_object_helper.h"
#include "base/zones/schema_registry.h"

namespace zorv {

namespace {

LogCategory sessionLogger("quorad.session");
LogCategory logger("quorad.session.populate");

constexpr std::chrono::minutes LONGEST_WAIT{10};

// Enters the gate of the users' or the groups' population. A background thread does not wait, and
// gets a null pass when the gate is occupied.
Gate::Pass enterPopulation(DSObjectType type) {
    static auto& users = *new Gate("fetching all users");
    static auto& groups = *new Gate("fetching all groups");
    Gate& gate = type == DSObjectType_Group ? groups : users;
    return threadWork().isBackgroundThread ? gate.tryEnter()
                                           : gate.enter(Deadline::after(LONGEST_WAIT));
}

// Reloads the roles, which also fetches the members of all groups that have a role. Returns false
// when another load is running.
bool reloadRoles(const char* typeName) {
    LOG(logger, DEBUG, "Cache Populated Marker does not exist, force to reload xr data!");
    const sam::LoadResult result = sam::loadSamAndReload({.force = true});
    if (result == sam::LoadResult::failed) throw TryAgainException("The roles cannot be loaded");
    if (result != sam::LoadResult::busy) return true;
    LOG(logger, DEBUG, "populateCache for %s: skipped, as there are active loaders (opt=1).",
        typeName);
    return false;
}

bool fetchUsers(const char* typeName, MarkerStatus status) {
    const ZoneHierarchyPtr zones = loadedZoneHierarchy();
    // The background refresh of an expired list has reloaded them before.
    const bool hasRoles = status != MarkerStatus::Missing && threadWork().backgroundRefresh;
    if (!zones->isHierarchical())
        zones->getSchema(JOINED_ZONE_LEVEL)->populateCache(DSObjectType_User, {});
    else if (hasRoles || reloadRoles(typeName))
        populateCache(*zones);
    else
        return false;
    if (listsPrivateGroups()) cachePrivateGroups();
    return true;
}

bool fetchGroups() {
    const ZoneHierarchyPtr zones = loadedZoneHierarchy();
    if (zones->getSchema(JOINED_ZONE_LEVEL)->getSchemaName() == NULL_SCHEMA) return false;
    DeferredFailure outage;
    populateFromSchemas(*zones, DSObjectType_Group, {}, outage);
    outage.rethrow();
    if (!listsPrivateGroups()) return true;
    LOG(logger, DEBUG, "Checking user cache for private groups");
    // A refresh queues none of its own list, but the private groups are those of the users' list.
    if (threadWork().backgroundRefresh &&
        checkSearchMarker(DSObjectType_User) == MarkerStatus::Expired)
        ScheduleBGIterationTask(DSObjectType_User);
    if (!checkCache(DSObjectType_User)) return false;
    cachePrivateGroups();
    return true;
}

bool fetchAll(DSObjectType type, const char* typeName, MarkerStatus status) {
    try {
        loadedZoneHierarchy()->requireAllZones(typeName);
        return type == DSObjectType_Group ? fetchGroups() : fetchUsers(typeName, status);
    } catch (const std::exception& error) {
        LOG(logger, WARN, "populateCache for %s, failed:: %s", typeName, error.what());
        return false;
    }
}

}  // namespace

bool checkCache(DSObjectType type) {
    const JoinedDomainPtr joined = joinedDomain();
    if (!joined || !joined->isDaemon || NoCacheMode::isSet()) return false;
    const MarkerStatus status = checkSearchMarker(type);
    if (status == MarkerStatus::Missing) return populateCache(type);

    // A refresh that leaves the marker expired must not start the next one.
    if (status == MarkerStatus::Expired && !threadWork().backgroundRefresh) {
        if (!isConnected())
            LOG_DIAG(sessionLogger,
                     "System is unhealthy, skip scheduling background refresh for object (%s) ",
                     getObjectTypeName(type).c_str());
        else if (!ScheduleBGIterationTask(type))
            return populateCache(type);
    }
    if (!listingHelper(type)) return false;
    LOG(sessionLogger, DEBUG, "using cached %s index", getObjectTypeName(type).c_str());
    return true;
}

bool populateCache(DSObjectType type) {
    const std::string name = getObjectTypeName(type);
    LOG(logger, DEBUG, "populateCache for %s", name.c_str());
    UnixObjectHelper* helper = listingHelper(type);
    if (!helper) return false;
    const Gate::Pass pass = enterPopulation(type);
    if (!pass) {
        LOG(logger, DEBUG, "populateCache for %s: skipped, as we are in bg thread.", name.c_str());
        return false;
    }
    const MarkerStatus status = checkSearchMarker(type);
    if (status == MarkerStatus::Valid) {
        LOG(logger, DEBUG,
            "populateCache for %s, successfully completed by another cache population.",
            name.c_str());
        return true;
    }

    const ScopedThreadFlag manyUsers(threadWork().readsManyUsers);
    helper->beginIteration();
    if (!fetchAll(type, name.c_str(), status) || NoCacheMode::isSet()) {
        helper->invalidateIteration();
        return false;
    }
    writeSearchMarkerWrapper(type);
    if (!helper->isIterationComplete()) return false;
    LOG(logger, DEBUG, "populateCache for %s, successful", name.c_str());
    return true;
}

}  // namespace zorv
