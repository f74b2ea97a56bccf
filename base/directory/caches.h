// The agent's two object caches. They always exist; until `openCaches` they are empty and store
// nothing, and so they stay in a command-line agent.
#pragma once

#include "base/cache/zorv_cache.h"

namespace zorv {

// What was read from domain controllers, in /var/velmorix/dc.cache.
ZorvCache& dcCache();
// What was read from global catalogs, in /var/velmorix/gc.cache.
ZorvCache& gcCache();

// For the daemon, once all object helpers are registered. Reads "quorad.cache.disable", and repairs
// the indexes when the last run did not end with `closeCaches`. Never throws: a process that can't
// have the files works without them and tries again later.
void openCaches();
// Writes and closes all cache and index files.
void closeCaches();

}  // namespace zorv
