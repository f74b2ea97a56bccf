// Stores the merged profiles of local users and local groups in the object cache, each kind with a
// search marker that lists its profiles.
#pragma once

#include <string>
#include <vector>

#include "base/accounts/profiles.h"
#include "base/cache/categories.h"

namespace zorv {

// Returns the marker of local users or local groups, or a null object when the cache has none.
ADObject getLocalAccountMarker(DSObjectType type);

// Returns the profiles that the marker lists. The list is incomplete when the cache lost a profile.
ProfileList profilesOfMarker(const ADObject& marker);
// Returns the DN and update time that each zone's container had when the profiles were read.
std::vector<std::string> containerStatesOfMarker(const ADObject& marker);

// Stores the profiles of a complete list, and then their marker.
void updateSearchMarker(DSObjectType type, const ProfileList& list,
                        const std::vector<std::string>& containerStates);

}  // namespace zorv
