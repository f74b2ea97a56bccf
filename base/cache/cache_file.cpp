#include "base/cache/cache_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <chrono>
#include <vector>

#include "base/cache/no_cache_mode.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/runqueue.h"
#include "safe/descriptor.h"

namespace zorv {

using namespace std::chrono_literals;

namespace {

LogCategory logger("base.cache");

constexpr auto CLAIM_INTERVAL = 1min;
constexpr auto RETRY_INTERVAL = 10s;
constexpr auto SYNC_DELAY = 30s;
// The limit of waiting changes for each file. Beyond it new values are dropped, and the file keeps
// its older ones.
constexpr size_t MOST_WAITING_BYTES = 64 << 20;
// The name of an empty file that exists only while the cache files are closed and consistent with
// each other.
constexpr char CLEAN_MARK[] = "cache.clean";
// The name of the file whose lock the owner of the cache files holds. Everybody can open the
// directory itself, and so could lock it.
constexpr char LOCK_FILE[] = "cache.lock";

// The lock that keeps other processes away from all of the files.
class Claim final {
public:
    void make() {
        const std::lock_guard hold(m_mutex);
        m_isWanted = true;
        if (!m_isGranted) lock();
    }

    bool isGranted() {
        if (m_isGranted || !m_isWanted) return m_isGranted;
        const std::lock_guard hold(m_mutex);
        if (m_isWanted && !m_isGranted && monotonicNow() >= m_retryTime) lock();
        return m_isGranted;
    }

    // From now on no file is opened. The lock is held until `release`.
    void withdraw() {
        const std::lock_guard hold(m_mutex);
        m_isWanted = false;
        m_isGranted = false;
    }

    void release(bool filesAgree) {
        const std::lock_guard hold(m_mutex);
        if (m_directory < 0) return;
        if (filesAgree)
            Descriptor(openat(m_directory, CLEAN_MARK, O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
        // A child that is just being started shares the descriptor.
        flock(m_lock, LOCK_UN);
        m_lock = Descriptor();
        m_directory = Descriptor();
    }

private:
    void lock() {
        mkdir(CACHE_DIRECTORY, 0755);
        Descriptor directory(open(CACHE_DIRECTORY, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        Descriptor file(
            openat(directory, LOCK_FILE, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (file < 0 || flock(file, LOCK_EX | LOCK_NB) != 0) {
            LOG(logger, WARN, "Working without the cache in %s: %s", CACHE_DIRECTORY,
                errno == EWOULDBLOCK ? "in use by another process" : safeStrerror(errno).c_str());
            m_retryTime = monotonicNow() + CLAIM_INTERVAL;
            return;
        }
        cacheFilesNeedRepair() = unlinkat(directory, CLEAN_MARK, 0) != 0;
        fsync(directory);
        m_directory = std::move(directory);
        m_lock = std::move(file);
        m_isGranted = true;
    }

    std::atomic<bool> m_isWanted{false};
    std::atomic<bool> m_isGranted{false};
    std::mutex m_mutex;
    Descriptor m_directory;
    Descriptor m_lock;
    Clock::Monotonic m_retryTime{};
};

Claim& claim() {
    static auto& claim = *new Claim;
    return claim;
}

// All files of this process. Its mutex is taken before that of a file.
struct FileList {
    std::mutex mutex;
    std::vector<CacheFile*> files;
};

FileList& fileList() {
    static auto& list = *new FileList;
    return list;
}

void forEachFile(void (CacheFile::*operation)()) {
    const std::lock_guard hold(fileList().mutex);
    for (CacheFile* file : fileList().files) (file->*operation)();
}

void scheduleSync() {
    static std::atomic<Clock::Monotonic> due{};
    const Clock::Monotonic now = monotonicNow();
    if (now < due.load()) return;
    due = now + SYNC_DELAY;
    try {
        postEvent("SyncCacheFiles", SYNC_DELAY, syncCacheFiles, false, false, "bg-MAIN");
    } catch (const ZORVException&) {
        // The queue is shutting down, and the files are about to be closed.
    }
}

size_t sizeOf(std::string_view key, const std::optional<std::string>& value) {
    return key.size() + (value ? value->size() : 0);
}

}  // namespace

void claimCacheFiles() { claim().make(); }

bool ownsCacheFiles() { return claim().isGranted(); }

void syncCacheFiles() { forEachFile(&CacheFile::sync); }

void closeCacheFiles() {
    syncCacheFiles();
    claim().withdraw();
    forEachFile(&CacheFile::close);
    claim().release(!cacheFilesNeedRepair());
}

std::atomic<bool>& cacheFilesNeedRepair() {
    static std::atomic<bool> flag{false};
    return flag;
}

CacheFile::CacheFile(std::string path) : m_path(std::move(path)) {
    const std::lock_guard hold(fileList().mutex);
    fileList().files.push_back(this);
}

CacheFile::~CacheFile() {
    const std::lock_guard hold(fileList().mutex);
    std::erase(fileList().files, this);
    close();
}

void CacheFile::open() {
    if (!ownsCacheFiles() || monotonicNow() < m_retryTime)
        throw IOException(m_path + " is not open");
    try {
        // When a file is missing, the other files may refer to records that were in it.
        if (!m_mustTruncate && access(m_path.c_str(), F_OK) != 0) cacheFilesNeedRepair() = true;
        m_store.open(m_path,
                     m_mustTruncate ? DBStore::OpenMode::truncate : DBStore::OpenMode::write);
    } catch (const IOException& error) {
        LOG(logger, WARN, "%s: IO exception, Cannot open database: %s", m_path.c_str(),
            error.what());
        m_retryTime = monotonicNow() + RETRY_INTERVAL;
        throw;
    }
    m_isOpen = true;
    m_mustTruncate = false;
}

void CacheFile::discard() {
    m_store.close();
    m_isOpen = false;
    m_mustTruncate = true;
    m_retryTime = {};
    ++m_generation;
}

// Runs the operation on the open store, and once more on an empty one when the store is damaged.
// Throws IOException.
template <class Operation>
auto CacheFile::withStore(const Operation& operation) {
    for (bool isReplaced = false;; isReplaced = true) {
        try {
            if (!m_isOpen) open();
            return operation();
        } catch (const BadDataException& error) {
            if (isReplaced) throw IOException(error.what());
            LOG(logger, INFO, "Removing corrupt cache file %s: %s", m_path.c_str(), error.what());
            discard();
            cacheFilesNeedRepair() = true;
        }
    }
}

template <class Operation>
bool CacheFile::tryToWrite(const Operation& operation) {
    if (monotonicNow() < m_retryTime) return false;
    try {
        withStore(operation);
        return true;
    } catch (const IOException& error) {
        LOG(logger, WARN, "%s: IO exception, will try again: %s", m_path.c_str(), error.what());
        m_retryTime = monotonicNow() + RETRY_INTERVAL;
        return false;
    }
}

std::optional<std::string> CacheFile::fetch(std::string_view key) {
    if (NoCacheMode::isSet()) return std::nullopt;
    const std::lock_guard hold(m_mutex);
    if (const auto waiting = m_waiting.find(key); waiting != m_waiting.end())
        return waiting->second;
    if (m_mustTruncate) return std::nullopt;
    return withStore([&] { return m_store.fetch(key); });
}

std::optional<CacheFile::Record> CacheFile::nextStored(std::optional<std::string_view> after) {
    if (m_mustTruncate) return std::nullopt;
    return withStore([&]() -> std::optional<Record> {
        auto key = after ? m_store.nextKey(*after) : m_store.firstKey();
        while (key && m_waiting.contains(*key)) key = m_store.nextKey(*key);
        if (!key) return std::nullopt;
        return Record(*key, m_store.fetch(*key).value_or(""));
    });
}

std::optional<CacheFile::Record> CacheFile::next(std::optional<std::string_view> after) {
    if (NoCacheMode::isSet()) return std::nullopt;
    const std::lock_guard hold(m_mutex);
    std::optional<Record> stored = nextStored(after);
    auto waiting = after ? m_waiting.upper_bound(*after) : m_waiting.begin();
    for (; waiting != m_waiting.end() && (!stored || waiting->first < stored->first); ++waiting)
        if (waiting->second) return Record(waiting->first, *waiting->second);
    return stored;
}

void CacheFile::store(std::string_view key, std::string_view value) { change(key, value); }

void CacheFile::remove(std::string_view key) { change(key, std::nullopt); }

void CacheFile::change(std::string_view key, Change value) {
    if (NoCacheMode::isSet()) return;
    {
        const std::lock_guard hold(m_mutex);
        if (!writeWaiting() || !write(key, value)) keep(key, value);
    }
    scheduleSync();
}

bool CacheFile::write(std::string_view key, Change value) {
    m_needsSync = true;
    return tryToWrite([&] { value ? m_store.store(key, *value) : m_store.remove(key); });
}

void CacheFile::keep(std::string_view key, Change value) {
    const auto earlier = m_waiting.find(key);
    if (value && earlier == m_waiting.end() && m_waitingBytes > MOST_WAITING_BYTES) {
        cacheFilesNeedRepair() = true;
        return;
    }
    if (earlier != m_waiting.end()) m_waitingBytes -= sizeOf(key, earlier->second);
    m_waitingBytes += sizeOf(key, m_waiting[std::string(key)] = value);
}

// Writes the waiting changes. Returns whether all of them were written.
bool CacheFile::writeWaiting() {
    while (!m_waiting.empty()) {
        const auto& [key, value] = *m_waiting.begin();
        if (!write(key, value)) return false;
        m_waitingBytes -= sizeOf(key, value);
        m_waiting.erase(m_waiting.begin());
    }
    return true;
}

void CacheFile::clear() {
    if (!ownsCacheFiles()) return;
    const std::lock_guard hold(m_mutex);
    m_waiting.clear();
    m_waitingBytes = 0;
    discard();
    tryToWrite([] {});
}

void CacheFile::sync() {
    {
        const std::lock_guard hold(m_mutex);
        if (!m_needsSync) return;
        m_retryTime = {};
        m_needsSync = !writeWaiting() || !tryToWrite([&] { m_store.sync(); });
        if (!m_needsSync) return;
    }
    // The disk may recover although no further change comes.
    scheduleSync();
}

void CacheFile::close() {
    const std::lock_guard hold(m_mutex);
    if (m_needsSync || m_mustTruncate) cacheFilesNeedRepair() = true;
    m_store.close();
    m_waiting.clear();
    m_waitingBytes = 0;
    m_isOpen = m_needsSync = false;
    m_retryTime = {};
    ++m_generation;
}

}  // namespace zorv
