// A map from text to the GUID of a cached object, in the file /var/velmorix/NAME.idx. An index only
// saves searches: while the cache is off it is empty, and no operation throws.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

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

    // Walks over the whole file.
    size_t size();
    // Entries come in the order of their keys; nothing at the end. `previous` may have been erased.
    std::optional<Entry> first();
    std::optional<Entry> next(std::string_view previous);

private:
    friend class IndexBatch;

    CacheFile m_file;
};

}  // namespace zorv
