// The profiles of local users and groups in the zones of a hierarchy. Profiles of one name are
// merged: the nearest zone's values win, and the zones above fill in what it lacks.
#pragma once

#include <cstdint>

#include "base/accounts/records.h"
#include "base/object/object.h"

namespace zorv {

struct ProfileList {
    // With their variables expanded.
    ADObjectList profiles{};
    // The names of the profiles that lack a required value or use an undefined variable.
    NameSet skippedNames{};
    // Whether these are known to be all that the zones have now.
    bool complete = false;
};

struct ZoneProfiles {
    ProfileList users{};
    ProfileList groups{};
    // One of the lists was read anew from the zones.
    bool changed = false;
    // A zone could not be read, so another try is due. The lists are the cached ones then.
    bool failed = false;
};

// Takes each list from the object cache while the zones' containers tell of no change, and else
// reads and caches it. Outside a hierarchical zone the lists are empty and incomplete.
ZoneProfiles populateLocalAccounts(bool reloadFromAD);

// The file time in the item "lastupdatetime" of a container's description; 0 when there is none.
int64_t ParseContainerParam(const ADObject& container);

}  // namespace zorv
