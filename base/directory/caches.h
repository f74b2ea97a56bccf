// The agent's two object caches. They always exist, but are empty and store nothing until
// `openCaches` is called. A command-line agent never calls it.
#pragma once

#include "base/cache/zorv_cache.h"

namespace zorv {

// The objects that were read from domain controllers, in /var/velmorix/dc.cache.
ZorvCache& dcCache();
// The objects that were read from global catalogs, in /var/velmorix/gc.cache.
ZorvCache& gcCache();

// Opens both caches unless "quorad.cache.disable" is true, and repairs the indexes if the last run
// did not end with `closeCaches`. All object helpers must be registered first. Never throws: a
// process that can't get the files works without them and tries again later.
void openCaches();
// Writes and closes all cache and index files.
void closeCaches();

}  // namespace zorv
