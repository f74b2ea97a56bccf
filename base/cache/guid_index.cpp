#include "base/cache/guid_index.h"

#include <mutex>

#include "base/cache/index_batch.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"

namespace zorv {

namespace {

LogCategory logger("base.guidindex");

struct IndexList {
    std::mutex mutex;
    std::vector<GuidIndex*> indexes;
};

IndexList& indexList() {
    static auto& list = *new IndexList;
    return list;
}

Guid guidIn(std::string_view value) {
    return value.size() < Guid::SIZE ? Guid() : Guid::fromRawString(value);
}

}  // namespace

GuidIndex::GuidIndex(std::string_view name) : m_file(CACHE_DIRECTORY + std::string(name) + ".idx") {
    const std::lock_guard hold(indexList().mutex);
    indexList().indexes.push_back(this);
}

GuidIndex::~GuidIndex() {
    const std::lock_guard hold(indexList().mutex);
    std::erase(indexList().indexes, this);
}

std::vector<GuidIndex*> GuidIndex::all() {
    const std::lock_guard hold(indexList().mutex);
    return indexList().indexes;
}

Guid GuidIndex::read(std::string_view key) {
    try {
        const std::optional<std::string> value = m_file.fetch(key);
        return value ? guidIn(*value) : Guid();
    } catch (const IOException&) {
        LOG(logger, DEBUG, "%s: IO exception", m_file.path().c_str());
        return {};
    }
}

void GuidIndex::write(std::string_view key, const Guid& guid) {
    if (read(key) == guid) return;
    if (guid.isNull())
        m_file.remove(key);
    else
        m_file.store(key, guid.bytes());
}

Guid GuidIndex::get(std::string_view key) {
    LOG(logger, TRACE, "GuidIndex::get: %s %s", m_file.path().c_str(), std::string(key).c_str());
    if (IndexBatch* batch = IndexBatch::current())
        if (const Guid* changed = batch->find(*this, key)) return *changed;
    return read(key);
}

void GuidIndex::put(std::string_view key, const Guid& guid) {
    LOG(logger, TRACE, "GuidIndex::%s: %s %s", guid.isNull() ? "erase" : "put",
        m_file.path().c_str(), std::string(key).c_str());
    if (IndexBatch* batch = IndexBatch::current())
        batch->m_changes[this][std::string(key)] = guid;
    else
        write(key, guid);
}

void GuidIndex::erase(std::string_view key) { put(key, Guid()); }

void GuidIndex::erase(std::string_view key, const Guid& holder) {
    if (get(key) == holder) erase(key);
}

void GuidIndex::clear() { m_file.clear(); }

size_t GuidIndex::size() {
    size_t count = 0;
    for (auto entry = first(); entry; entry = next(entry->key)) ++count;
    return count;
}

std::optional<GuidIndex::Entry> GuidIndex::first() { return entryAfter(std::nullopt); }

std::optional<GuidIndex::Entry> GuidIndex::next(std::string_view previous) {
    return entryAfter(previous);
}

std::optional<GuidIndex::Entry> GuidIndex::entryAfter(std::optional<std::string_view> key) {
    std::optional<CacheFile::Record> record = m_file.next(key);
    if (!record) return std::nullopt;
    return Entry{std::move(record->first), guidIn(record->second)};
}

}  // namespace zorv
