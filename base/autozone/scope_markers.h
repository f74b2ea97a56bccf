// A scope marker is an object in the cache that remembers which SIDs the names of one allow list
// stand for. It counts only while the list is the one that it was made from.
#pragma once

#include <set>
#include <string>

#include "base/foundation/properties.h"

namespace zorv::autozone {

enum class ScopeKind { users = 1, groups = 2, groupsOfUsers = 3 };

struct ScopeMarker {
    std::set<std::string> sids{};
    // Every name of the list has been found, so that no other SID is on the list.
    bool populated = false;
};

// Has no SIDs when the cache has no marker for these names.
ScopeMarker getScopeMarker(ScopeKind kind, const ValueList& names);
void storeScopeMarker(ScopeKind kind, const ValueList& names, const ScopeMarker& marker);
void addToScopeMarker(ScopeKind kind, const ValueList& names, const std::string& sid);
void flushScopeMarker(ScopeKind kind);

}  // namespace zorv::autozone
