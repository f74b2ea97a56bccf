// A list marker is a cached object that says when the cache was last given all objects of a type.
// Users, shadow entries and the users' mail aliases share one marker.
#pragma once

#include <string>

#include "base/cache/categories.h"
#include "base/foundation/guid.h"

namespace zorv {

class UnixObjectHelper;

enum class MarkerStatus { Valid, Expired, Missing };

// The helper whose name index lists the type: that of users or of groups. Null for other types.
UnixObjectHelper* listingHelper(DSObjectType type);

std::string searchMarkerKey(DSObjectType type);
// The GUID under which the type's marker is or will be cached. It changes when the cache is
// emptied.
Guid searchMarkerGuid(DSObjectType type);

// A marker expires after "quorad.cache.expires.search".
MarkerStatus checkSearchMarker(DSObjectType type);
// Says that the list is complete now. With `modified` it may not be: a marker that exists expires,
// and none is made.
void writeSearchMarker(DSObjectType type, bool modified);
// The same at the end of a walk over the directory. The list counts as modified when the type's
// indexes were cleared meanwhile, or when a zone of the hierarchy is missing.
void writeSearchMarkerWrapper(DSObjectType type);

}  // namespace zorv
