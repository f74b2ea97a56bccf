// Reads the chain of zones from the directory, without publishing it.
#pragma once

#include <string>

#include "base/zones/hierarchy.h"

namespace zorv {

struct ZoneChain {
    ZoneHierarchy::Contents contents;
    // Identifies the chain: the GUIDs of its zones, separated by ":", the most general zone first.
    std::string key;
    // The first level whose groups are not inherited. It is beyond the deepest level when no zone
    // blocks the inheritance of groups.
    int firstLevelWithoutGroups = 0;
    // True when a zone could not be used or the parent links form a cycle. When it is false,
    // `contents` lacks at most the computer object.
    bool isBroken = false;
};

// Reads the joined zone, the computer zone and all parent zones. Throws when the joined zone no
// longer exists, and when the directory could not be asked for a zone.
ZoneChain readZoneChain(const ExtSchemaPtr& joinedSchema);

}  // namespace zorv
