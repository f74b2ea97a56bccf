// A persistent map from a text key to the GUID of a cached object, in the file
// /var/velmorix/NAME.idx. An index only saves directory searches: while the cache is switched off
// or the file can't be read, no key is found.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_file.h"
#include "base/foundation/guid.h"

namespace zorv {

// The class is thread-safe. Keys are compared byte by byte.
class GuidIndex final {
public:
    struct Entry {
        std::string key;
        Guid guid;
    };

    // Doesn't open the file yet. A process may have only one GuidIndex for each name.
    explicit GuidIndex(std::string_view name);
    ~GuidIndex();

    // Returns the key's GUID, or the null GUID when the key isn't in the index.
    Guid get(std::string_view key);
    void put(std::string_view key, const Guid& guid);
    void erase(std::string_view key);
    // Erases the key only when it leads to `holder`; another object may have taken it meanwhile.
    void erase(std::string_view key, const Guid& holder);
    void clear();

    // `size`, `first` and `next` throw IOException when the file can't be read, so that a failed
    // walk doesn't look complete.

    // Counts the entries by reading the whole file.
    size_t size();
    // Return the entries in the order of their keys, and nothing at the end. The key `previous` may
    // have been erased meanwhile.
    std::optional<Entry> first();
    std::optional<Entry> next(std::string_view previous);

    // The indexes of this process.
    static std::vector<GuidIndex*> all();

private:
    friend class IndexBatch;

    // `read` and `write` go straight to the file, bypassing the thread's IndexBatch. Writing the
    // null GUID erases the key.
    Guid read(std::string_view key);
    void write(std::string_view key, const Guid& guid);
    std::optional<Entry> entryAfter(std::optional<std::string_view> key);

    CacheFile m_file;
};

}  // namespace zorv
