// The switch that takes the object caches and their indexes out of use, so that every look-up goes
// to the directory.
#pragma once

namespace zorv {

class NoCacheMode final {
public:
    NoCacheMode() = delete;

    // Switches the cache off for a minute, because a cache file can't be used.
    static void set();
    // Reads "quorad.cache.disable": if it is true the cache stays off until the next `reset`,
    // otherwise the cache is switched on.
    static void reset();
    // Whether the cache is switched off. It is always off in a process that doesn't hold the cache
    // files.
    static bool isSet();
};

}  // namespace zorv
