// The switch that takes the object caches and their indexes out of use, so that every look-up goes
// to the directory.
#pragma once

namespace zorv {

class NoCacheMode final {
public:
    NoCacheMode() = delete;

    // Switches the cache off for a minute, because a cache file can't be used.
    static void set();
    // Switches the cache on, or off for good when "quorad.cache.disable" is true.
    static void reset();
    // Whether the cache is off. It always is in a process that has not opened the caches.
    static bool isSet();
};

}  // namespace zorv
