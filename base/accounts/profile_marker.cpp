#include "base/accounts/profile_marker.h"

#include "base/cache/marker_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"

namespace zorv {
namespace {

LogCategory logger("base.objecthelper.localacct");

constexpr char SKIPPED_NAMES[] = "_LocalAcctSkippedNames";
constexpr char CONTAINER_STATES[] = "_LocalAcctContainerStates";

}  // namespace

ADObject getLocalAccountMarker(DSObjectType type) {
    const Guid guid = MarkerObjectHelper::instance().getMarkerGuid(getCategoryForType(type),
                                                                   MarkerObjectHelper::Create::no);
    return guid.isNull() ? nullptr : dcCache().fetch(guid);
}

ProfileList profilesOfMarker(const ADObject& marker) {
    if (marker.isNull()) return {};
    const auto& guids = marker[PN::ZORV_SEARCHGUIDLIST].getValues();
    ProfileList list{.profiles = dcCache().fetchList(guids),
                     .skippedNames = {marker[SKIPPED_NAMES].begin(), marker[SKIPPED_NAMES].end()}};
    list.complete = list.profiles.size() == guids.size() &&
                    !marker.getBool(PN::ZORV_LOCALACCTINCOMPLETERESULTLIST, false);
    return list;
}

std::vector<std::string> containerStatesOfMarker(const ADObject& marker) {
    return marker.isNull() ? ADAttribute::Values() : marker[CONTAINER_STATES].getValues();
}

void updateSearchMarker(DSObjectType type, const ProfileList& list,
                        const std::vector<std::string>& containerStates) {
    const std::string category = getCategoryForType(type);
    LOG(logger, DEBUG, "cache %s list", category.c_str());
    const ADObject marker = dcBinding()->markerObject(Guid(), "SearchMark", category);
    ADAttribute& guids = marker[PN::ZORV_SEARCHGUIDLIST];
    for (const ADObject& profile : list.profiles) guids.addVal(profile.guid().toString());
    marker[SKIPPED_NAMES] = ADAttribute::Values(list.skippedNames.begin(), list.skippedNames.end());
    marker[CONTAINER_STATES] = containerStates;
    if (list.hasNamelessProfile) {
        marker[PN::ZORV_LOCALACCTINCOMPLETERESULTLIST] = true;
        LOG(logger, DEBUG, "%s list is marked incomplete", category.c_str());
    }
    dcCache().store(list.profiles);
    dcCache().store(marker);
}

}  // namespace zorv
