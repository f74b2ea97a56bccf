// Where one client of the name service stands in its walk over all objects of one kind.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/cache/cache_ops.h"
#include "base/ldap/binding.h"

namespace zorv {

struct SessionLevel {
    // These belong to the session.

    // The zone level that is being walked, and the deepest one.
    int depth = 0;
    int maxDepth = -1;
    bool started = false;
    bool atEnd = false;
    // The walk follows the cache's name index and asks no schema.
    bool cached = false;
    // The next look-up in the name index starts at its beginning.
    bool firstLookup = true;
    // The index key of the object that was handed out last.
    std::string cursor;
    // Where a group that is handed out in parts continues; 0 when there is no such group.
    int unfinishedGroup = 0;
    // The object that was handed out last.
    ADObject current{nullptr};
    CacheOps options = defaultOps;
    // The caller's own mark, which is only stored.
    uint8_t mode = 0;

    // These belong to the schema that is being walked.

    bool listStarted = false;
    bool listEnded = false;
    // Which of the schema's searches runs; the zone formats have one, others one for each domain.
    int searchIndex = 0;
    PagedObjectList pagedSearch;
    // The position of the current entry in the current page of `pagedSearch`.
    std::optional<size_t> pageBuffer;
    int itemsHandedOut = 0;
};

}  // namespace zorv
