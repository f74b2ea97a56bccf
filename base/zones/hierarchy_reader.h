// Reads the chain of zones from the directory. It changes nothing that others see.
#pragma once

#include <string>

#include "base/zones/hierarchy.h"

namespace zorv {

struct ZoneChain {
    ZoneHierarchy::Contents contents;
    // The GUIDs of the zones with ":" between them, the most general zone first.
    std::string key;
    // The first level that takes no groups from its zone; beyond the deepest when there is none.
    int firstLevelWithoutGroups = 0;
    // A zone could not be used, or the parents form a circle. Otherwise `contents` lacks at most
    // the computer.
    bool isBroken = false;
};

// Starts at the joined zone. Throws when that is gone, and when a zone may exist but the directory
// could not be asked for it.
ZoneChain readZoneChain(const ExtSchemaPtr& joinedSchema);

}  // namespace zorv
