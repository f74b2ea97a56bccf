// The object cache keeps the merged profiles of each kind, and a search marker that lists them.
#pragma once

#include <string>
#include <vector>

#include "base/accounts/profiles.h"
#include "base/cache/categories.h"

namespace zorv {

// The marker of local users or local groups; no object when the cache has none.
ADObject getLocalAccountMarker(DSObjectType type);

// What the marker lists. It is incomplete when the cache has lost a profile.
ProfileList profilesOfMarker(const ADObject& marker);
// The states of the zones' containers that the marker's profiles were read in.
std::vector<std::string> containerStatesOfMarker(const ADObject& marker);

// Stores the profiles, and then their marker.
void updateSearchMarker(DSObjectType type, const ProfileList& list,
                        const std::vector<std::string>& containerStates);

}  // namespace zorv
