// The position of one client of the name service in its enumeration of one object type.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/cache/cache_ops.h"
#include "base/ldap/binding.h"

namespace zorv {

struct SessionLevel {
    // The fields that SessionData maintains.

    // The zone level that is being walked, and the deepest one.
    int depth = 0;
    int maxDepth = -1;
    bool started = false;
    bool atEnd = false;
    // True when the enumeration walks the cache's name index instead of asking the schemas.
    bool cached = false;
    // The next look-up in the name index starts at its beginning.
    bool firstLookup = true;
    // The index key of the object that was handed out last.
    std::string cursor;
    // The member at which a large group that is returned in parts continues, or 0 when no group is
    // unfinished.
    int unfinishedGroup = 0;
    // The object that was handed out last.
    ADObject current{nullptr};
    CacheOps options = defaultOps;
    // A value for the caller's own use. It is stored and never interpreted.
    uint8_t mode = 0;

    // The fields that the schema of the current zone maintains.

    bool listStarted = false;
    bool listEnded = false;
    // The number of the schema's current search. The SFU and automatic schemas have one search for
    // each domain; the other schemas have only one.
    int searchIndex = 0;
    PagedObjectList pagedSearch;
    // The position of the current entry in the current page of `pagedSearch`.
    std::optional<size_t> pageBuffer;
    int itemsHandedOut = 0;
};

}  // namespace zorv
