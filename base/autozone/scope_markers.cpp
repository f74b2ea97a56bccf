#include "base/autozone/scope_markers.h"

#include "base/autozone/settings.h"
#include "base/cache/attribute_lists.h"
#include "base/cache/marker_object_helper.h"
#include "base/directory/caches.h"
#include "base/foundation/logger.h"

namespace zorv::autozone {

namespace {

LogCategory logger(AUTO_ZONE_LOG);

// The list that a marker was made from.
constexpr char NAMES_ATTRIBUTE[] = "_searchNameList";

const char* filterOf(ScopeKind kind) {
    return kind == ScopeKind::users    ? "(AutoZoneUserScope=*)"
           : kind == ScopeKind::groups ? "(AutoZoneGroupScope=*)"
                                       : "(AutoZoneUserGroupScope=*)";
}

const char* categoryOf(ScopeKind kind) {
    return kind == ScopeKind::groups ? AD_GROUP_CATEGORY : AD_USER_CATEGORY;
}

// Held while a marker is read, changed and written back.
Mutex& scopeMarkerMutex() {
    static auto& mutex = *new Mutex;
    return mutex;
}

ADObject cachedMarker(ScopeKind kind) {
    return dcCache().fetch(MarkerObjectHelper::instance().getMarkerGuid(
        filterOf(kind), MarkerObjectHelper::Create::no));
}

ADObject initMarkerObject(ScopeKind kind) {
    const ADObject marker(VS("CN=%s,%s,localhost", PN::SEARCH_MARK, PN::MARKER_DN));
    marker.setGuid(MarkerObjectHelper::instance().getMarkerGuid(filterOf(kind),
                                                                MarkerObjectHelper::Create::yes));
    marker[PN::ZORV_SERVER] = "localhost";
    marker[PN::AD_OBJECTCATEGORY] = "CN=AutoZoneGroup,CN=Schema,CN=Configuration,localhost";
    marker[PN::ZORV_ATTRHASH] = static_cast<unsigned>(AttrListId::userAndGroup);
    marker[PN::ZORV_ZORVLDAPFILTER] = filterOf(kind);
    return marker;
}

void write(ScopeKind kind, const ValueList& names, const ScopeMarker& marker) {
    LOG(logger, DEBUG, "Update AutoZone Scope Marker object for %s", categoryOf(kind));
    const ADObject object = initMarkerObject(kind);
    object[NAMES_ATTRIBUTE] = names;
    object[PN::ZORV_SEARCHSIDLIST] = ADAttribute::Values(marker.sids.begin(), marker.sids.end());
    object[PN::ZORV_SEARCHSIDLISTPOPULATED] = marker.populated;
    dcCache().store(object);
}

}  // namespace

ScopeMarker getScopeMarker(ScopeKind kind, const ValueList& names) {
    const ADObject object = cachedMarker(kind);
    if (object.isNull() || object[NAMES_ATTRIBUTE].getValues() != names) return {};
    const ADAttribute& sids = object[PN::ZORV_SEARCHSIDLIST];
    return {{sids.begin(), sids.end()}, object.getBool(PN::ZORV_SEARCHSIDLISTPOPULATED, false)};
}

void storeScopeMarker(ScopeKind kind, const ValueList& names, const ScopeMarker& marker) {
    const Lock hold(scopeMarkerMutex());
    write(kind, names, marker);
}

void addToScopeMarker(ScopeKind kind, const ValueList& names, const std::string& sid) {
    const Lock hold(scopeMarkerMutex());
    ScopeMarker marker = getScopeMarker(kind, names);
    if (marker.sids.insert(sid).second) write(kind, names, marker);
}

void flushScopeMarker(ScopeKind kind) {
    const Lock hold(scopeMarkerMutex());
    const ADObject marker = cachedMarker(kind);
    if (marker.isNull()) return;
    LOG(logger, DEBUG, "Cleared all scope marker object cached for AutoZone %s", categoryOf(kind));
    dcCache().flush(marker);
}

}  // namespace zorv::autozone
