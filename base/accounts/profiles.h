// The profiles of local users and groups in the zones of a hierarchy. Profiles of one name are
// merged: the nearest zone's values win, and the zones above fill in what it lacks.
#pragma once

#include <cstdint>

#include "base/accounts/records.h"
#include "base/object/object.h"

namespace zorv {

struct ProfileList {
    // The usable profiles, with their variables expanded.
    ADObjectList profiles{};
    // The names of the profiles that lack a required value or use an undefined variable.
    NameSet skippedNames{};
    // Whether all zones could be read. If not, the list may lack profiles, or have old ones.
    bool complete = false;
    // Whether a profile was left out because it has no name.
    bool hasNamelessProfile = false;
};

struct ZoneProfiles {
    ProfileList users{};
    ProfileList groups{};
    // One of the lists was read anew from the zones.
    bool changed = false;
    // A zone could not be read, so the caller should retry. The lists then come from the cache.
    bool failed = false;
};

// Returns the profiles of local users and groups. A list comes from the object cache while its
// containers' update times are unchanged; otherwise it is read from the zones and cached. Outside a
// hierarchical zone the lists are empty and incomplete.
ZoneProfiles populateLocalAccounts(bool reloadFromAD);

// Returns the file time in the item "lastupdatetime" of a container's description, or 0 without it.
int64_t ParseContainerParam(const ADObject& container);

}  // namespace zorv
