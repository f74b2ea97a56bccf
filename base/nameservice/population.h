// Fills the cache with all users or all groups, so that listings can walk its name indexes.
// docs/name-service.md tells when that happens.
#pragma once

#include <chrono>

#include "base/cache/categories.h"

namespace zorv {

// Returns whether a listing of `type` can be served from the cache, which is possible only for
// users and groups in the daemon. A list that has never been cached is fetched now; an expired list
// is used and refreshed in the background. Throws like `populateCache`.
bool checkCache(DSObjectType type);

// Fetches all users or all groups into the cache, unless their list marker is valid. Returns
// whether the cache now has the whole list; a failure is logged and gives false. Only one
// population of users and one of groups runs at a time. While another is running, a background
// thread gets false at once, and other threads wait; they get a TimeoutException after ten minutes.
bool populateCache(DSObjectType type);

// Queues a refresh of the list of `type` on "bg-SECOND". The job does nothing if the list marker is
// valid by the time it runs. Returns false when the queue does not exist.
bool ScheduleBGIterationTask(DSObjectType type, std::chrono::seconds delay = {});

}  // namespace zorv
