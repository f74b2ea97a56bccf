// The files below the object caches and the indexes. They belong to one process, the daemon, which
// uses them between `claimCacheFiles` and `closeCacheFiles`. Each is opened when it is first
// needed.
//
// A damaged file is replaced by an empty one. A failing disk costs nothing that is stored: changes
// that can't be written wait in memory, where readers see them, and are tried again later.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/object/dbstore.h"
#include "safe/clock.h"

namespace zorv {

inline constexpr char CACHE_DIRECTORY[] = "/var/velmorix/";

// From now on this process uses the cache files, as soon as no other process has them.
void claimCacheFiles();
// Whether this process has the files. A claim that was refused is repeated once a minute.
bool ownsCacheFiles();
// Makes all changes so far outlive a power cut, as far as the disk takes them.
void syncCacheFiles();
// Writes and closes all files, and gives up the claim.
void closeCacheFiles();

// Set when records or changes were lost, in this run or at the end of the last one. The indexes may
// then disagree with the objects; whoever repairs them clears the flag.
std::atomic<bool>& cacheFilesNeedRepair();

// One of the files. Any thread may call. While the cache is switched off, the file reads as empty
// and changes are ignored.
class CacheFile final {
public:
    using Record = std::pair<std::string, std::string>;

    explicit CacheFile(std::string path);
    ~CacheFile();
    CacheFile(const CacheFile&) = delete;
    CacheFile& operator=(const CacheFile&) = delete;

    const std::string& path() const { return m_path; }
    // Changes whenever the file is closed or emptied; never 0.
    unsigned generation() const { return m_generation; }

    // These two throw IOException when the file can't be read.
    std::optional<std::string> fetch(std::string_view key);
    // The record behind the key `after`, or the first record; nothing at the end.
    std::optional<Record> next(std::optional<std::string_view> after);

    // The others never throw.
    void store(std::string_view key, std::string_view value);
    void remove(std::string_view key);
    // Removes all records, also while the cache is switched off.
    void clear();
    void sync();
    void close();

private:
    // A value to store, or nothing for a removal.
    using Change = std::optional<std::string_view>;

    void change(std::string_view key, Change value);

    // These want `m_mutex` held.
    template <class Operation>
    auto withStore(const Operation& operation);
    template <class Operation>
    bool tryToWrite(const Operation& operation);
    void open();
    void discard();
    bool write(std::string_view key, Change value);
    void keep(std::string_view key, Change value);
    bool writeWaiting();
    std::optional<Record> nextStored(std::optional<std::string_view> after);

    const std::string m_path;
    std::atomic<unsigned> m_generation{1};

    std::mutex m_mutex;
    DBStore m_store;
    bool m_isOpen = false;
    // The records in the file are void, and go when it is next opened.
    bool m_mustTruncate = false;
    bool m_needsSync = false;
    // After a failure of the disk, nothing is opened or written before this time.
    Clock::Monotonic m_retryTime{};
    // The changes that the disk has not taken yet.
    std::map<std::string, std::optional<std::string>, std::less<>> m_waiting;
    size_t m_waitingBytes = 0;
};

}  // namespace zorv
