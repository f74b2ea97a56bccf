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

// A handle to a store. Copies share the store, and the last copy closes it. Any thread may call;
// calls for the same store wait for each other.
//
// Operations throw IOException when the store is closed and BadDataException when it is damaged. A
// failure is never reported as "no such key".
class DBStore final {
public:
    // `write` creates the file when it is missing; `truncate` always starts with an empty file.
    enum class OpenMode { read, write, truncate };
    // What a change survives once the call has returned: the end of this process, or also a power
    // cut, which costs some milliseconds.
    enum class Durability { process, power };
    enum class Existing { replace, refuse };

    DBStore();

    // Opens the store at `path`; does nothing when it is open already. Throws BadDataException when
    // the file is damaged (open it again with `truncate` to replace it), and IOException for any
    // other failure. On a full disk a store can be opened and read, but changes fail.
    void open(const std::string& path, OpenMode mode, mode_t permissions = 0600);
    // Forces all changes to disk and closes the store. A failure is logged.
    void close();
    // Closes the store and calls `removeFiles`, also after `open` has failed. Returns 0, or -1 with
    // errno: ENOENT when there was no store.
    int unlinkFile();
    // Removes the store's file and its log, which holds values too. Returns whether the file
    // existed. Throws IOException, with EBUSY while this or another process has the store open.
    static bool removeFiles(const std::string& path);

    // Stores `value` under `key`. With `Existing::refuse`, throws AlreadyException when the key
    // exists.
    void store(std::string_view key, std::string_view value,
               Durability durability = Durability::process, Existing existing = Existing::replace);
    // Removes the entry of `key`. A missing key is no error.
    void remove(std::string_view key, Durability durability = Durability::process);
    // Forces all changes to disk, so that they survive a power cut.
    void sync();

    // The value of `key`, or nothing when there is no such key.
    std::optional<std::string> fetch(std::string_view key) const;
    bool exists(std::string_view key) const;

    // These walk the entries in the byte order of their keys, and return nothing at the end. The
    // `key` passed to `nextKey` may have been removed meanwhile.
    std::optional<std::string> firstKey() const;
    std::optional<std::string> nextKey(std::string_view key) const;
    DBIterator iterator() const;

    // Whether the store has the entry that marks its objects as encrypted.
    bool hasEncryptionMarker() const;

    // The path of the store's file; empty until `open` is called.
    std::string path() const;
    // The store's recursive mutex. Hold it to make several calls one atomic step.
    Mutex& getMutex() const;

    // The stores that are open in this process. These handles don't keep them open.
    static std::vector<DBStore> getAll();
    // The open store with exactly this path, if there is one.
    static std::optional<DBStore> getDB(const std::string& path);
    static void closeAll();
    // Calls `sync` for each open store. Failures are logged.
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
    // The current key. This and `next` throw IOException at the end of the store.
    const std::string& key() const;
    // Returns the current key's value, and moves on to the next entry.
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
