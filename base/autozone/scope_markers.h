// A scope marker is a cached object that records the SIDs that the names of one allow list stand
// for. It is ignored once the list differs from the one that it was made from.
#pragma once

#include <set>
#include <string>

#include "base/foundation/properties.h"

namespace zorv::autozone {

enum class ScopeKind { users = 1, groups = 2, groupsOfUsers = 3 };

struct ScopeMarker {
    std::set<std::string> sids{};
    // True when every name of the list has been resolved, so that `sids` is complete.
    bool populated = false;
};

// Returns the cached marker of `kind`, or an empty marker when the cache has none for `names`.
ScopeMarker getScopeMarker(ScopeKind kind, const ValueList& names);
void storeScopeMarker(ScopeKind kind, const ValueList& names, const ScopeMarker& marker);
void addToScopeMarker(ScopeKind kind, const ValueList& names, const std::string& sid);
void flushScopeMarker(ScopeKind kind);

}  // namespace zorv::autozone
