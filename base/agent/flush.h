// Forgetting everything that the agent has read from the directory.
#pragma once

namespace zorv {

// Empties the object caches, rebuilds the authorization cache and flushes the system's name-service
// cache. Throws TryAgainException, and empties nothing, when no controller answers: the caches are
// then all that the host knows about its users.
void flushAllCaches();

// Queues one flush on "bg-SECOND", however often it is called; the flush waits there until a
// controller answers. Does nothing without that queue, and never throws.
void ScheduleBGAllCacheFlush();

}  // namespace zorv
