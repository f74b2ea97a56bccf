#include "base/nameservice/list_markers.h"

#include "base/cache/marker_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/users/group_helper.h"
#include "base/users/user_helper.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("quorad.session");

ADObject newMarker(DSObjectType type) {
    return dcBinding()->markerObject(searchMarkerGuid(type), PN::SEARCH_MARK,
                                     searchMarkerKey(type));
}

// Stores `marker`, which is new, in the place of the cached one. Asks no binding, so that it can
// run under the cache's lock.
void storeMarker(DSObjectType type, const ADObject& marker, bool modified) {
    const std::string name = getObjectTypeName(type);
    LOG(logger, DEBUG, "writing cache %s list: %s", name.c_str(),
        modified ? "modified" : "not modified");
    if (modified) {
        if (dcCache().fetch(marker.guid()).isNull()) {
            LOG(logger, DEBUG, "%s index modified, do not write marker", name.c_str());
            return;
        }
        LOG(logger, DEBUG, "%s index modified, expires marker", name.c_str());
        marker.setAcquired(0);
    }
    LOG(logger, DEBUG, "cache %s list", name.c_str());
    dcCache().store(marker);
}

}  // namespace

UnixObjectHelper* listingHelper(DSObjectType type) {
    if (type == DSObjectType_Group) return &GroupObjectHelper::instance();
    return getCategoryForType(type) == AD_USER_CATEGORY ? &UserObjectHelper::instance() : nullptr;
}

std::string searchMarkerKey(DSObjectType type) {
    const std::string category = getCategoryForType(type);
    return category.empty() ? getObjectTypeName(type) : category;
}

Guid searchMarkerGuid(DSObjectType type) {
    return MarkerObjectHelper::instance().getMarkerGuid(searchMarkerKey(type),
                                                        MarkerObjectHelper::Create::yes);
}

MarkerStatus checkSearchMarker(DSObjectType type) {
    static constexpr const char* TEXTS[] = {"Marker VALID", "Marker EXPIRED",
                                            "Marker DOES NOT EXIST"};
    const ADObject marker = dcCache().fetch(searchMarkerGuid(type));
    MarkerStatus status = MarkerStatus::Missing;
    if (!marker.isNull())
        status = MarkerObjectHelper::instance().expired(marker, defaultOps) ? MarkerStatus::Expired
                                                                            : MarkerStatus::Valid;
    LOG(logger, DEBUG, "Cache Populated Marker status for %s: %s.", getObjectTypeName(type).c_str(),
        TEXTS[static_cast<int>(status)]);
    return status;
}

void writeSearchMarker(DSObjectType type, bool modified) {
    storeMarker(type, newMarker(type), modified);
}

void writeSearchMarkerWrapper(DSObjectType type) {
    const bool zoneIsMissing = !getZoneHierarchy()->isComplete();
    UnixObjectHelper* helper = listingHelper(type);
    if (!helper) return writeSearchMarker(type, zoneIsMissing);

    const ADObject marker = newMarker(type);
    const Lock hold(ZorvCache::objectMutex());
    storeMarker(type, marker, zoneIsMissing || helper->isIterationInvalidated());
    if (helper->isIterationInvalidated())
        LOG(logger, DEBUG, "zone %s iteration result would be incomplete until rebuilt",
            type == DSObjectType_Group ? "group" : "user");
    else
        helper->endIteration();
}

}  // namespace zorv
