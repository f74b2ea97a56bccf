// The files below the object caches and the indexes. They belong to the daemon: a process uses them
// only between `allowCacheFiles` and `closeCacheFiles`, and each is opened when it is first needed.
//
// A damaged file is replaced by an empty one. A failing disk costs nothing that is stored: changes
// that can't be written wait in memory, where readers see them, and are tried again later.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/foundation/mutex.h"
#include "base/object/dbstore.h"
#include "safe/clock.h"

namespace zorv {

inline constexpr char CACHE_DIRECTORY[] = "/var/velmorix/";

// From now on this process uses the cache files.
void allowCacheFiles();
// Makes all changes so far outlive a power cut, as far as the disk takes them.
void syncCacheFiles();
// Writes and closes all files. Returns whether every change has reached them.
bool closeCacheFiles();
bool areCacheFilesAllowed();

// One of the files. Any thread may call, and nothing throws. While the cache is switched off, the
// file reads as empty and changes are ignored.
class CacheFile final {
public:
    using Record = std::pair<std::string, std::string>;

    explicit CacheFile(std::string path);
    ~CacheFile();
    CacheFile(const CacheFile&) = delete;
    CacheFile& operator=(const CacheFile&) = delete;

    const std::string& path() const { return m_path; }

    // False when another process holds the file or the disk refuses it.
    bool open();
    void close();
    void sync();

    std::optional<std::string> fetch(std::string_view key);
    // The record behind the key `after`, or the first record; nothing at the end.
    std::optional<Record> next(std::optional<std::string_view> after);

    void store(std::string_view key, std::string_view value);
    void remove(std::string_view key);
    // Removes all records.
    void clear();

    // Whether any file has lost records or changes since the last call. The indexes may then
    // disagree with the objects.
    static bool takeLoss();

private:
    friend bool closeCacheFiles();

    // A value to store, or nothing for a removal.
    using Change = std::optional<std::string>;

    // These want the lock held.
    bool ensureOpen();
    void replaceDamaged(const std::exception& error);
    void postpone(const std::exception& error);
    template <class Operation>
    bool attempt(const Operation& operation);
    void change(std::string_view key, std::optional<std::string_view> value);
    bool write(std::string_view key, std::optional<std::string_view> value);
    void keep(std::string_view key, std::optional<std::string_view> value);
    bool writeWaiting();
    std::optional<Record> nextStored(std::optional<std::string_view> after);

    const std::string m_path;
    Mutex m_mutex;
    DBStore m_store;
    bool m_isOpen = false;
    // The file's records are void, but it could not be emptied yet.
    bool m_mustTruncate = false;
    // After a failure of the disk, nothing is opened or written before this time.
    Clock::Monotonic m_retryTime{};
    // What the disk has not taken yet.
    std::map<std::string, Change, std::less<>> m_waiting;
    size_t m_waitingBytes = 0;
};

}  // namespace zorv
