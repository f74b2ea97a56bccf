// A list marker is a cached object that records when all objects of a type were last fetched into
// the cache. Users, shadow entries and the users' mail aliases share one marker.
#pragma once

#include <string>

#include "base/cache/categories.h"
#include "base/foundation/guid.h"

namespace zorv {

class UnixObjectHelper;

enum class MarkerStatus { Valid, Expired, Missing };

// Returns the user or group helper, whose name index lists `type`. Returns null for other types.
UnixObjectHelper* listingHelper(DSObjectType type);

std::string searchMarkerKey(DSObjectType type);
// Returns the GUID under which the marker of `type` is or will be cached. The GUID changes when the
// cache is emptied.
Guid searchMarkerGuid(DSObjectType type);

// Returns the state of the marker of `type`. A marker expires after "quorad.cache.expires.search".
MarkerStatus checkSearchMarker(DSObjectType type);
// Records that the cache now has all objects of `type`. `modified` means that some may be missing:
// an existing marker is then expired, and no new marker is made.
void writeSearchMarker(DSObjectType type, bool modified);
// Calls `writeSearchMarker` at the end of a walk over the directory. The list counts as modified
// when the type's indexes were cleared during the walk, or when a zone of the hierarchy is missing.
void writeSearchMarkerWrapper(DSObjectType type);

}  // namespace zorv
