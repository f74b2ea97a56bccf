// A map from text to the GUID of a cached object, in the file /var/velmorix/NAME.idx. An index only
// saves searches: while the cache is off, or the file can't be read, no key is found.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_file.h"
#include "base/foundation/guid.h"

namespace zorv {

// Any thread may call. Keys are compared byte by byte.
class GuidIndex final {
public:
    struct Entry {
        std::string key;
        Guid guid;
    };

    // Touches no file yet. A process has one GuidIndex for each name.
    explicit GuidIndex(std::string_view name);
    ~GuidIndex();

    // The null GUID when the key isn't there.
    Guid get(std::string_view key);
    void put(std::string_view key, const Guid& guid);
    void erase(std::string_view key);
    // Erases the key only when it leads to `holder`; another object may have taken it meanwhile.
    void erase(std::string_view key, const Guid& holder);
    void clear();

    // These three throw IOException when the file can't be read, so that no walk ends early.

    // Walks over the whole file.
    size_t size();
    // Entries come in the order of their keys; nothing at the end. `previous` may have been erased.
    std::optional<Entry> first();
    std::optional<Entry> next(std::string_view previous);

    // The indexes of this process.
    static std::vector<GuidIndex*> all();

private:
    friend class IndexBatch;

    // These two pass by an IndexBatch. Writing the null GUID erases the key.
    Guid read(std::string_view key);
    void write(std::string_view key, const Guid& guid);
    std::optional<Entry> entryAfter(std::optional<std::string_view> key);

    CacheFile m_file;
};

}  // namespace zorv
