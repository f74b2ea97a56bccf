// Loading the authorization store of the joined zone and its parents into the cache. A load builds
// a whole new file and puts it in place in one step, so a load that fails changes no answer.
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
    // A forced load waits for one that is running, unless this is false. Others never wait.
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

// Builds a new cache when that is needed. Whatever the result, `rightsLoadedSlot` then reloads the
// local accounts and the always-permitted logins. Throws what `Enabled` throws.
LoadResult loadSamAndReload(LoadOptions options = {});

// Whether this process's last `loadSamAndReload` was busy or failed, so that the directory may have
// assignments that the cache lacks.
bool cacheMayBeOutOfDate();

// Queues `loadSamAndReload` on the time queue "bg-SECOND", in place of a queued load with the same
// key and options. Does nothing without that queue and never throws.
void ScheduleBGRefresh(std::string_view key, std::chrono::seconds delay = {},
                       LoadOptions options = {});

enum class Reload { none, now, background };

// Discards the cache. With a reload, which is forced, the old cache answers until the new one takes
// its place, so that a host without its domain keeps its rights. Throws IOException when the file
// can't be removed.
void DeleteCache(Reload reload = Reload::none, bool reloadFromAD = false);

// When the installed cache was built, in seconds since 1970; 0 when there is no usable cache.
int64_t GetCacheTime();

}  // namespace zorv::sam
