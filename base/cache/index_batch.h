// Collects the changes that the calling thread makes to indexes, and writes only what differs from
// the files. A key that is erased and put again is therefore never missing for other threads.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/foundation/guid.h"

namespace zorv {

class GuidIndex;

// Collects from its construction until it is destroyed. What was not written by then is dropped.
class IndexBatch final {
public:
    IndexBatch();
    ~IndexBatch();
    IndexBatch(const IndexBatch&) = delete;
    IndexBatch& operator=(const IndexBatch&) = delete;

    void writePuts();
    void writeErasures();
    // Erases, from every index of the process, all keys that were not put in this batch.
    void eraseAllOthers();

private:
    friend class GuidIndex;

    // The calling thread's, or null.
    static IndexBatch* current();
    // Null when the batch has not changed the key.
    const Guid* find(GuidIndex& index, std::string_view key);

    IndexBatch* const m_outer;
    // An erased key has the null GUID.
    std::map<GuidIndex*, std::map<std::string, Guid, std::less<>>> m_changes;
};

}  // namespace zorv
