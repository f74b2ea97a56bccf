// Loads the authorization stores of the joined zone and its parents into the cache. A load builds a
// whole new file and installs it in one step, so a load that fails changes no answer.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

namespace zorv::sam {

struct LoadOptions {
    // Builds even when nothing has changed.
    bool force = false;
    // Reads everything from the directory and nothing from the object cache.
    bool reloadFromAD = false;
    // Whether a forced load waits for a load that is running. Unforced loads never wait.
    bool wait = true;
};

enum class LoadResult {
    // A new cache is in place.
    installed,
    // Nothing has changed, another load has just done the work, or authorization is off.
    notNeeded,
    // Another load is running ("there are active loaders").
    busy,
    // The store could not be read or the file not be written; the log says why.
    failed,
};

// Builds a new cache if needed. Whatever the result, it then calls `rightsLoadedSlot`, which
// reloads the local accounts and the always-permitted logins. Throws what `Enabled` throws.
LoadResult loadSamAndReload(LoadOptions options = {});

// Returns whether this process's last `loadSamAndReload` ended with `busy` or `failed`. The
// directory may then have assignments that the cache lacks.
bool cacheMayBeOutOfDate();

// Queues `loadSamAndReload` on the time queue "bg-SECOND", replacing a queued load with the same
// key and options. It does nothing when that queue does not exist, and never throws.
void ScheduleBGRefresh(std::string_view key, std::chrono::seconds delay = {},
                       LoadOptions options = {});

enum class Reload { none, now, background };

// With `Reload::none`, removes the cache file, and throws IOException when that fails. Otherwise it
// forces a load and keeps the old file until the new one is installed, so that a host that can't
// reach its domain keeps its rights.
void DeleteCache(Reload reload = Reload::none, bool reloadFromAD = false);

// Returns when the installed cache was built, in seconds since 1970, or 0 without a usable cache.
int64_t GetCacheTime();

}  // namespace zorv::sam
