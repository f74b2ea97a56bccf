// Flushes all data that the agent has cached from the directory.
#pragma once

namespace zorv {

// Empties the object caches, rebuilds the authorization cache and flushes the system's name-service
// cache. When no controller answers it empties nothing and throws TryAgainException, because the
// caches are then the host's only source of users.
void flushAllCaches();

// Queues a flush on "bg-SECOND"; several calls in a row lead to one flush. The flush is put off
// until a controller answers. Does nothing when the queue doesn't exist, and never throws.
void ScheduleBGAllCacheFlush();

// Records that the caches hold data that is no longer right, such as that of the host's former
// zone. The record lasts, also over a restart, until the caches have been emptied.
void requireCacheFlush();
bool isCacheFlushRequired();

}  // namespace zorv
