// Key/value stores on disk: the object caches (GUID to serialized object, "*.cache") and the
// indexes of the object helpers (text to GUID, "*.idx"). Keys and values are bytes of any length.
#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/foundation/mutex.h"

namespace zorv {

class DBIterator;
struct DBStoreImpl;

// A handle: copies share the store, and the last one closes it. Any thread may call; calls for the
// same store wait for each other. A closed store refuses all work with IOException, a damaged one
// with BadDataException. "Not there" is an answer, a failure never is one.
class DBStore final {
public:
    // `write` makes a missing file, `truncate` a new one, whatever there was.
    enum class OpenMode { read, write, truncate };
    // What a change outlives when the call returns: the end of this process, or a power cut too,
    // which takes some milliseconds.
    enum class Durability { process, power };
    enum class Existing { replace, refuse };

    DBStore();

    // Does nothing when the store is open. Throws BadDataException when the file is damaged;
    // opening it again with `truncate` replaces it. Throws IOException for all else. On a full
    // disk a store can be opened and read; changes fail until there is room.
    void open(const std::string& path, OpenMode mode, mode_t permissions = 0600);
    // Makes all changes outlive a power cut. A failure is logged.
    void close();
    // Closes the store and calls `removeFiles`, also after `open` has failed. Returns 0, or -1 with
    // errno: ENOENT when there was no store.
    int unlinkFile();
    // Removes all that a store has on the disk: its file and its log, which holds values too.
    // Returns whether the file was there. Throws IOException, with EBUSY while this or another
    // process has the store open.
    static bool removeFiles(const std::string& path);

    // Throws AlreadyException when the key is there and is not to be replaced.
    void store(std::string_view key, std::string_view value,
               Durability durability = Durability::process, Existing existing = Existing::replace);
    // A missing key is no error.
    void remove(std::string_view key, Durability durability = Durability::process);
    // Makes all changes so far outlive a power cut.
    void sync();

    // Nothing when the key isn't there.
    std::optional<std::string> fetch(std::string_view key) const;
    bool exists(std::string_view key) const;

    // Entries are in the order of their keys' bytes. Nothing at the end. The key for `nextKey` may
    // have been removed.
    std::optional<std::string> firstKey() const;
    std::optional<std::string> nextKey(std::string_view key) const;
    DBIterator iterator() const;

    // Whether the objects in it are encrypted.
    bool hasEncryptionMarker() const;

    // Empty until `open` is called.
    std::string path() const;
    // For several calls that belong together.
    Mutex& getMutex() const;

    // The stores that are open in this process. These handles don't keep them open.
    static std::vector<DBStore> getAll();
    // The one with exactly this path.
    static std::optional<DBStore> getDB(const std::string& path);
    static void closeAll();
    // `sync` for each. Failures are logged.
    static void flushAll();

private:
    explicit DBStore(std::shared_ptr<DBStoreImpl> impl) : m_impl(std::move(impl)) {}

    std::shared_ptr<DBStoreImpl> m_impl;
};

// Walks over a store, which may change meanwhile: what was removed in front of the iterator doesn't
// come, what was added there does. It holds no lock between the calls.
//
//   for (DBIterator entry = store.iterator(); entry.isValid();) {
//       const std::string key = entry.key();
//       const std::string value = entry.next();
//   }
class DBIterator final {
public:
    bool isValid() const { return m_current.has_value(); }
    // Both throw IOException at the end.
    const std::string& key() const;
    // Returns the value that belongs to `key`, and goes on to the next entry.
    std::string next();

private:
    friend class DBStore;
    using Entry = std::pair<std::string, std::string>;

    DBIterator(std::shared_ptr<DBStoreImpl> store, std::optional<Entry> first)
        : m_store(std::move(store)), m_current(std::move(first)) {}

    std::shared_ptr<DBStoreImpl> m_store;
    std::optional<Entry> m_current;
};

}  // namespace zorv
