// Flags that say how a look-up may use the object cache.
#pragma once

namespace zorv {

enum class CacheOps : unsigned {
    none = 0,
    // The cache is asked before the directory.
    read = 0x1,
    // What the directory answers is stored. Together with `read`, "not found" is stored too.
    store = 0x2,
    // An expired copy is checked by its uSNChanged instead of being read again.
    revalidate = 0x4,
    // A copy that is older than the refresh age counts as expired, and so does a negative entry.
    refresh = 0x8,
    // A copy is used whatever its age, unless the whole cache was declared expired.
    neverExpire = 0x10,
    // A search neither reads nor stores a marker, which remembers the search's whole answer.
    noMarker = 0x20,
    // With `read`: the directory is never asked. Ignored while the cache is switched off.
    cacheOnly = 0x40,
    // The look-ups that `ObjectHelper::prepare` makes for a fresh object use only the cache.
    prepareFromCache = 0x80,
    // With `refresh`: a negative entry that is younger than the refresh age stays valid.
    keepYoung = 0x100,
    // A fresh object is not passed to `ObjectHelper::prepare`; it only takes over the local
    // attributes of its cached copy.
    unprepared = 0x200,
    // With `store`: the attributes of all categories are read in addition to the requested ones.
    allAttributes = 0x400,
    // A user's groups, or a group's members, that are older than the refresh age count as expired.
    // `fetchGroups` then fetches them at once, `checkMembershipRefresh` in the background.
    forced = 0x800,
};

constexpr CacheOps operator|(CacheOps a, CacheOps b) {
    return static_cast<CacheOps>(static_cast<unsigned>(a) | static_cast<unsigned>(b));
}
constexpr CacheOps operator&(CacheOps a, CacheOps b) {
    return static_cast<CacheOps>(static_cast<unsigned>(a) & static_cast<unsigned>(b));
}
constexpr CacheOps& operator|=(CacheOps& a, CacheOps b) { return a = a | b; }

// Whether `ops` has all of `flags`.
constexpr bool has(CacheOps ops, CacheOps flags) { return (ops & flags) == flags; }
constexpr CacheOps without(CacheOps ops, CacheOps flags) {
    return static_cast<CacheOps>(static_cast<unsigned>(ops) & ~static_cast<unsigned>(flags));
}
// The flags as a number, for log lines.
constexpr unsigned bitsOf(CacheOps ops) { return static_cast<unsigned>(ops); }

inline constexpr CacheOps defaultOps = CacheOps::read | CacheOps::store | CacheOps::revalidate;
inline constexpr CacheOps refreshOps = defaultOps | CacheOps::refresh;
inline constexpr CacheOps cacheOnlyOps =
    CacheOps::read | CacheOps::store | CacheOps::neverExpire | CacheOps::cacheOnly;

}  // namespace zorv
