// Detects conflicts between the zones of a hierarchy. When two zones give the same Unix name or id
// to different objects, the nearer zone wins, and the object of the more distant zone gets no Unix
// identity on this host.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/zones/hierarchy.h"

namespace zorv {

// The zone levels from which an object got its Unix id and its Unix name. A level is -1 when the
// object has no such value.
struct IdentityLevels {
    int id = -1;
    int name = -1;
};

// The Unix id and the Unix name that one extension object gives to its target. Either may be
// missing.
struct UnixIdentity {
    std::optional<uint32_t> id;
    std::string name;
};

// Returns the name of the attribute that holds the Unix id: "_Gid" for groups, otherwise "_Uid".
const char* idAttributeOf(std::string_view category);

// Reads the identity in `extension`, an extension object in the zone of `schema`.
UnixIdentity identityFrom(ExtSchema& schema, const ADObject& extension, std::string_view category);

// Returns whether a zone nearer than the levels in `from` gives the Unix id or name of `object` to
// another object. The extension objects in `own` belong to `object` and do not count. Throws when a
// zone could not be searched.
bool conflictsWithNearerZone(const ZoneHierarchy& zones, const ADObject& object,
                             std::string_view category, IdentityLevels from, CacheOps ops,
                             const GuidList& own = {});

}  // namespace zorv
