// Fills the cache with all users or all groups, so that listings can walk its name indexes.
// docs/name-service.md tells when that happens.
#pragma once

#include <chrono>

#include "base/cache/categories.h"

namespace zorv {

// Whether a listing of the type can come from the cache, which only the daemon's users and groups
// can. A list that the cache has never had is fetched now; an expired one is used, and refreshed in
// the background. Throws like `populateCache`.
bool checkCache(DSObjectType type);

// Fetches all users or groups, unless their list is valid, and returns whether the cache has the
// whole list now. A failure is logged and gives false. One population of users and one of groups
// runs at a time: a background thread then gets false, and any other waits. It throws
// TimeoutException after ten minutes.
bool populateCache(DSObjectType type);

// Has the queue "bg-SECOND" refresh the type's list, unless that is valid by then. Returns false
// when there is no such queue.
bool ScheduleBGIterationTask(DSObjectType type, std::chrono::seconds delay = {});

}  // namespace zorv
