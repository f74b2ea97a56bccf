// The files that hold the object caches and the indexes. Only one process, the daemon, uses them,
// between its calls of `claimCacheFiles` and `closeCacheFiles`. Each file is opened when it is
// first needed.
//
// A damaged file is replaced by an empty one. A full or failing disk loses no data: changes that
// can't be written wait in memory, where readers see them, and are written later.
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

// Claims the cache files for this process. If another process holds them, this process works
// without the cache until a later claim succeeds.
void claimCacheFiles();
// Whether this process holds the cache files. Repeats a refused claim, at most once a minute.
bool ownsCacheFiles();
// Writes all changes to the disk so that they survive a power cut. Changes that the disk refuses
// keep waiting in memory.
void syncCacheFiles();
// Writes and closes all files, and gives up the claim.
void closeCacheFiles();

// A flag that is set when records or changes were lost, in this run or at the end of the last one,
// so that the indexes may disagree with the objects. `ZorvCache::repairIndexes` clears it.
std::atomic<bool>& cacheFilesNeedRepair();

// One cache or index file, as a map from keys to values. It is thread-safe. While the cache is
// switched off (`NoCacheMode`), the file reads as empty and changes are ignored.
class CacheFile final {
public:
    using Record = std::pair<std::string, std::string>;

    explicit CacheFile(std::string path);
    ~CacheFile();
    CacheFile(const CacheFile&) = delete;
    CacheFile& operator=(const CacheFile&) = delete;

    const std::string& path() const { return m_path; }
    // A number that changes whenever the file is closed or emptied; never 0.
    unsigned generation() const { return m_generation; }

    // Returns the key's value, or nothing. Throws IOException when the file can't be read.
    std::optional<std::string> fetch(std::string_view key);
    // Returns the record that follows the key `after`, or the first record when `after` is not
    // given; nothing at the end. Throws IOException when the file can't be read.
    std::optional<Record> next(std::optional<std::string_view> after);

    // The remaining operations never throw.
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

    // The caller of these functions must hold `m_mutex`.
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
    // Set when the file's records are obsolete. The file is emptied when it is next opened.
    bool m_mustTruncate = false;
    bool m_needsSync = false;
    // After a failure of the disk, nothing is opened or written before this time.
    Clock::Monotonic m_retryTime{};
    // The changes that could not be written yet.
    std::map<std::string, std::optional<std::string>, std::less<>> m_waiting;
    size_t m_waitingBytes = 0;
};

}  // namespace zorv
