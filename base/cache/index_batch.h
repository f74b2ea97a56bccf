// Collects the changes that the calling thread makes to any GuidIndex, and writes only the
// differences to the files. Other threads therefore never miss a key that is erased and put again.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/foundation/guid.h"

namespace zorv {

class GuidIndex;

// A batch collects changes for as long as it lives. Changes that were not written when it is
// destroyed are dropped.
class IndexBatch final {
public:
    IndexBatch();
    ~IndexBatch();
    IndexBatch(const IndexBatch&) = delete;
    IndexBatch& operator=(const IndexBatch&) = delete;

    void writePuts();
    void writeErasures();
    // Forgets the keys that were put for the same object in `other`.
    void skipPutsOf(const IndexBatch& other);
    // Erases, from every index of the process, all keys that were not put in this batch.
    void eraseAllOthers();

private:
    friend class GuidIndex;

    // Returns the calling thread's innermost batch, or null.
    static IndexBatch* current();
    // Returns the key's new GUID, or null when the batch has not changed the key.
    const Guid* find(GuidIndex& index, std::string_view key);

    IndexBatch* const m_outer;
    // An erased key has the null GUID.
    std::map<GuidIndex*, std::map<std::string, Guid, std::less<>>> m_changes;
};

}  // namespace zorv
