#include "base/cache/index_batch.h"

#include <utility>

#include "base/cache/guid_index.h"

namespace zorv {

static thread_local IndexBatch* currentBatch = nullptr;

IndexBatch::IndexBatch() : m_outer(std::exchange(currentBatch, this)) {}

IndexBatch::~IndexBatch() { currentBatch = m_outer; }

IndexBatch* IndexBatch::current() { return currentBatch; }

const Guid* IndexBatch::find(GuidIndex& index, std::string_view key) {
    const auto& changes = m_changes[&index];
    const auto found = changes.find(key);
    return found == changes.end() ? nullptr : &found->second;
}

void IndexBatch::writePuts() {
    for (const auto& [index, changes] : m_changes)
        for (const auto& [key, guid] : changes)
            if (!guid.isNull()) index->write(key, guid);
}

void IndexBatch::writeErasures() {
    for (const auto& [index, changes] : m_changes)
        for (const auto& [key, guid] : changes)
            if (guid.isNull()) index->write(key, guid);
}

void IndexBatch::skipPutsOf(const IndexBatch& other) {
    for (const auto& [index, changes] : other.m_changes)
        for (const auto& [key, guid] : changes)
            if (const Guid* own = find(*index, key); own && *own == guid)
                m_changes[index].erase(key);
}

void IndexBatch::eraseAllOthers() {
    for (GuidIndex* index : GuidIndex::all()) {
        for (auto entry = index->first(); entry; entry = index->next(entry->key)) {
            const Guid* wanted = find(*index, entry->key);
            if (!wanted || wanted->isNull()) index->write(entry->key, Guid());
        }
    }
}

}  // namespace zorv
