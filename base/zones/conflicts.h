// A zone may give away a Unix name or id that a zone beyond it has given to another object. The
// nearer zone wins, and the other object has no Unix identity on this host.
#pragma once

#include <string_view>

#include "base/zones/hierarchy.h"

namespace zorv {

// The levels that an object has its id and its name from; -1 for what it lacks.
struct IdentityLevels {
    int id = -1;
    int name = -1;
};

// "_Gid" for groups, "_Uid" for all others.
const char* idAttributeOf(std::string_view category);

// Whether a level before those in `from` has an extension object, not among `own`, with the id or
// the name of `object`. Throws when a level could not be asked.
bool conflictsWithNearerZone(const ZoneHierarchy& zones, const ADObject& object,
                             std::string_view category, IdentityLevels from, CacheOps ops,
                             const GuidList& own = {});

}  // namespace zorv
