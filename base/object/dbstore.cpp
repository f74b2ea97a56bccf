/*
 * Implements key/value stores on top of `BTreeFile`, which supplies the transactions and the log.
 * Handles lock the store's mutex and then work on a shared `DBStoreImpl`: reads go straight
 * through `openFile`, while a change runs `beginChange`, the Berkeley DB call and `finishChange`
 * in this order. `openFile` also replaces a file object that Berkeley DB has given up on, so a
 * later call can succeed without the caller reopening the store. Open stores stand in one list for
 * the process, and the static functions work on a snapshot of it.
 */
#include "base/object/dbstore.h"

#include <cerrno>
#include <mutex>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/guid.h"
#include "base/foundation/logger.h"
#include "base/object/btree_file.h"

namespace zorv {

static LogCategory logger("util.dbstore");

namespace {

// When the log has grown by this many bytes, a checkpoint updates the file and cuts the log. A
// higher limit slows the opening after a crash, a lower one slows storing.
constexpr uint64_t LOG_LIMIT = 8 << 20;
// A failed checkpoint is tried again after this many changes.
constexpr unsigned CHANGES_UNTIL_RETRY = 1000;

using Entry = std::pair<std::string, std::string>;

// The item only borrows the bytes, so they must outlive the Berkeley DB call that uses it.
DBT lend(std::string_view bytes) {
    DBT item{};
    item.data = const_cast<char*>(bytes.data());
    item.size = static_cast<uint32_t>(bytes.size());
    return item;
}

// The view points into memory that the library may reuse at the next call, so callers copy it
// while they still hold the store's mutex.
std::string_view viewOf(const DBT& item) {
    return {static_cast<const char*>(item.data), item.size};
}

// The open stores, in the order of opening.
struct DBStoreList {
    std::mutex mutex;
    std::vector<std::shared_ptr<DBStoreImpl>> stores;
};

DBStoreList& storeList() {
    // Never destroyed, so that stores closed by destructors of static objects at exit still find
    // the list.
    static auto& list = *new DBStoreList;
    return list;
}

}  // namespace

// The state that the handles of one store share. The methods expect the caller to hold `mutex`.
struct DBStoreImpl : std::enable_shared_from_this<DBStoreImpl> {
    Mutex mutex;
    std::string path;
    DBStore::OpenMode mode = DBStore::OpenMode::read;
    mode_t permissions = 0;
    bool isOpen = false;
    // Null while the store is closed, and while the file can't be reopened after a failure.
    std::unique_ptr<BTreeFile> file;
    // While this is above zero, `finishChange` counts it down instead of looking at the size of
    // the log.
    unsigned changesUntilRetry = 0;

    BTreeFile& openFile();
    void close();
    void sync();
    void syncOrWarn() noexcept;
    BTreeFile& beginChange(const char* call, size_t size);
    void finishChange(const char* call, int error, DBStore::Durability durability);
    // The first entry after `key`, or without a key the first entry of the store.
    std::optional<Entry> entryAfter(std::optional<std::string_view> key, const char* call);
};

BTreeFile& DBStoreImpl::openFile() {
    if (!isOpen) throw IOException("database is closed.  Probably due to shutdown signal.");
    // The old object must go before the new one is made, because it holds the exclusive lock on
    // the log directory. If reopening throws, `file` stays null and the next call tries again.
    if (file && file->isBroken()) file.reset();
    if (!file) file = std::make_unique<BTreeFile>(path, mode, permissions);
    return *file;
}

void DBStoreImpl::close() {
    if (!isOpen) return;
    // This must come before `isOpen` is cleared, since `sync` goes through `openFile`, which
    // refuses a closed store.
    syncOrWarn();
    file.reset();
    isOpen = false;
    DBStoreList& list = storeList();
    const std::lock_guard hold(list.mutex);
    std::erase_if(list.stores, [this](const auto& store) { return store.get() == this; });
}

void DBStoreImpl::sync() {
    BTreeFile& tree = openFile();
    if (const int error = tree.checkpoint()) tree.fail("sync", error);
}

void DBStoreImpl::syncOrWarn() noexcept {
    try {
        sync();
    } catch (const std::exception& error) {
        LOG(logger, WARN, "%s is not up to date: %s", path.c_str(), error.what());
        // On a full disk each further change would otherwise attempt a checkpoint again. An
        // explicit `sync` is still carried out at once.
        changesUntilRetry = CHANGES_UNTIL_RETRY;
    }
}

BTreeFile& DBStoreImpl::beginChange(const char* call, size_t size) {
    BTreeFile& tree = openFile();
    if (const int error = tree.prepareChange(size)) tree.fail(call, error);
    return tree;
}

// Uses `file` directly, which `beginChange` has set. `openFile` would replace a broken file here,
// and with it the recorded error that `fail` reports.
void DBStoreImpl::finishChange(const char* call, int error, DBStore::Durability durability) {
    if (error == 0 && durability == DBStore::Durability::power) error = file->syncLog();
    if (error != 0) file->fail(call, error);
    // A checkpoint that fails is only logged, as the change itself is already in the log. After a
    // failure, 1000 changes count down to zero and the next one checks the growth again.
    if (changesUntilRetry > 0)
        --changesUntilRetry;
    else if (file->logGrowth() > LOG_LIMIT)
        syncOrWarn();
}

std::optional<Entry> DBStoreImpl::entryAfter(std::optional<std::string_view> key,
                                             const char* call) {
    BTreeFile& tree = openFile();
    DBC* cursor;
    if (const int error = tree->cursor(tree.get(), nullptr, &cursor, 0)) tree.fail(call, error);
    const std::unique_ptr<DBC, int (*)(DBC*)> owner(cursor, cursor->close);

    DBT found = lend(key.value_or(""));
    DBT value{};
    // `DB_SET_RANGE` finds the first key that is not less than `key`. With the keys "a", "ab" and
    // "b", a search from "a" finds "a" itself and must step on to "ab", while one from the absent
    // "aa" lands on "ab" directly.
    int error = cursor->get(cursor, &found, &value, key ? DB_SET_RANGE : DB_FIRST);
    if (error == 0 && key && viewOf(found) == *key)
        error = cursor->get(cursor, &found, &value, DB_NEXT);
    if (error == DB_NOTFOUND) return std::nullopt;
    if (error != 0) tree.fail(call, error);
    return Entry(viewOf(found), viewOf(value));
}

// The store closes with its last handle. Iterators and the list of open stores share the
// DBStoreImpl, but don't keep the store open.
DBStore::DBStore() {
    const auto impl = std::make_shared<DBStoreImpl>();
    // There are two reference counts. `impl` owns the object, while `m_impl` counts the handles
    // and runs this deleter when the last one goes. The temporary handle shares the count of
    // `impl`, so its own end doesn't call the deleter again.
    m_impl.reset(impl.get(), [impl](DBStoreImpl*) { DBStore(impl).close(); });
}

void DBStore::open(const std::string& path, OpenMode mode, mode_t permissions) {
    const Lock hold(m_impl->mutex);
    if (m_impl->isOpen) return;
    // Set before the file is opened, so that `unlinkFile` knows what to remove when opening
    // throws.
    m_impl->path = path;
    m_impl->file = std::make_unique<BTreeFile>(path, mode, permissions);
    // `openFile` uses this mode to reopen the file after a failure, and truncating again would
    // then erase the store.
    m_impl->mode = mode == OpenMode::truncate ? OpenMode::write : mode;
    m_impl->permissions = permissions;
    m_impl->isOpen = true;
    DBStoreList& list = storeList();
    const std::lock_guard holdList(list.mutex);
    list.stores.push_back(m_impl->shared_from_this());
}

void DBStore::close() {
    const Lock hold(m_impl->mutex);
    m_impl->close();
}

// Closes first, because an open store can't be removed. A store that was never given a path counts
// as missing.
int DBStore::unlinkFile() {
    const Lock hold(m_impl->mutex);
    m_impl->close();
    try {
        if (!m_impl->path.empty() && removeFiles(m_impl->path)) return 0;
        errno = ENOENT;
    } catch (const IOException& error) {
        errno = error.rc();
    }
    return -1;
}

bool DBStore::removeFiles(const std::string& path) { return BTreeFile::remove(path); }

void DBStore::store(std::string_view key, std::string_view value, Durability durability,
                    Existing existing) {
    const Lock hold(m_impl->mutex);
    BTreeFile& tree = m_impl->beginChange("store", key.size() + value.size());
    DBT keyItem = lend(key), valueItem = lend(value);
    const int error = tree->put(tree.get(), nullptr, &keyItem, &valueItem,
                                existing == Existing::refuse ? DB_NOOVERWRITE : 0);
    // Handled before `finishChange`, which would turn it into a failure of the database. Nothing
    // was changed, so there is nothing to make durable either.
    if (error == DB_KEYEXIST) throw AlreadyException("duplicated key", 0);
    m_impl->finishChange("store", error, durability);
}

void DBStore::remove(std::string_view key, Durability durability) {
    const Lock hold(m_impl->mutex);
    BTreeFile& tree = m_impl->beginChange("remove", 0);
    DBT item = lend(key);
    const int error = tree->del(tree.get(), nullptr, &item, 0);
    // With `Durability::power` the log is flushed even when the key was missing, which also
    // secures earlier changes.
    m_impl->finishChange("remove", error == DB_NOTFOUND ? 0 : error, durability);
}

void DBStore::sync() {
    const Lock hold(m_impl->mutex);
    m_impl->sync();
}

std::optional<std::string> DBStore::fetch(std::string_view key) const {
    const Lock hold(m_impl->mutex);
    BTreeFile& tree = m_impl->openFile();
    DBT item = lend(key), value{};
    const int error = tree->get(tree.get(), nullptr, &item, &value, 0);
    if (error == DB_NOTFOUND) return std::nullopt;
    if (error != 0) tree.fail("fetch::DB->get()", error);
    return std::string(viewOf(value));
}

bool DBStore::exists(std::string_view key) const {
    const Lock hold(m_impl->mutex);
    BTreeFile& tree = m_impl->openFile();
    DBT item = lend(key);
    const int error = tree->exists(tree.get(), nullptr, &item, 0);
    if (error != 0 && error != DB_NOTFOUND) tree.fail("exists::DB->get()", error);
    return error == 0;
}

std::optional<std::string> DBStore::firstKey() const {
    const Lock hold(m_impl->mutex);
    const auto entry = m_impl->entryAfter(std::nullopt, "get first key");
    return entry ? std::optional(entry->first) : std::nullopt;
}

std::optional<std::string> DBStore::nextKey(std::string_view key) const {
    const Lock hold(m_impl->mutex);
    const auto entry = m_impl->entryAfter(key, "get next item");
    return entry ? std::optional(entry->first) : std::nullopt;
}

DBIterator DBStore::iterator() const {
    const Lock hold(m_impl->mutex);
    return DBIterator(m_impl->shared_from_this(),
                      m_impl->entryAfter(std::nullopt, "dbiterator get first item"));
}

bool DBStore::hasEncryptionMarker() const {
    static const Guid marker = Guid::fromString("ffff0000ffff0000ffff4a7ecacbe440");
    return exists(marker.bytes());
}

std::string DBStore::path() const {
    const Lock hold(m_impl->mutex);
    return m_impl->path;
}

Mutex& DBStore::getMutex() const { return m_impl->mutex; }

std::vector<DBStore> DBStore::getAll() {
    // The lock order is store before list, so no store may be used while the list is locked.
    std::vector<DBStore> stores;
    DBStoreList& list = storeList();
    const std::lock_guard hold(list.mutex);
    // These handles share ownership with the list and lack the closing deleter of the default
    // constructor.
    for (const auto& store : list.stores) stores.push_back(DBStore(store));
    return stores;
}

std::optional<DBStore> DBStore::getDB(const std::string& path) {
    for (const DBStore& store : getAll())
        if (store.path() == path) return store;
    LOG(logger, DEBUG, "No DBStore object related with DB name:%s exists in DBStoreList",
        path.c_str());
    return std::nullopt;
}

void DBStore::closeAll() {
    for (DBStore& store : getAll()) store.close();
}

void DBStore::flushAll() {
    for (const DBStore& store : getAll()) {
        const Lock hold(store.getMutex());
        // The store may have been closed since the snapshot was taken, and `syncOrWarn` would then
        // log a needless warning.
        if (store.m_impl->isOpen) store.m_impl->syncOrWarn();
    }
}

// The reference is valid until `next` replaces the entry, so copy the key before moving on.
const std::string& DBIterator::key() const {
    if (!m_current) throw IOException("No Key");
    return m_current->first;
}

std::string DBIterator::next() {
    if (!m_current) throw IOException("No Item");
    const Lock hold(m_store->mutex);
    // Looks up the following entry by key, so changes made since the last call count. It comes
    // before `m_current` is touched: if it throws, the iterator stays where it was. The returned
    // value was read on arrival at the entry, even if that has been removed since.
    auto following = m_store->entryAfter(m_current->first, "dbiterator get next failed");
    std::string value = std::move(m_current->second);
    m_current = std::move(following);
    return value;
}

}  // namespace zorv
