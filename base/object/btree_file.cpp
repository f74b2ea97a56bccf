#include "base/object/btree_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {

static LogCategory logger("util.dbstore");

namespace {

constexpr uint32_t CACHE_SIZE = 16 << 20;
// Starting a new log file syncs the disk.
constexpr uint32_t LOG_FILE_SIZE = 4 << 20;
// Disks write blocks of this size atomically, and Berkeley DB relies on that for its pages.
constexpr uint32_t PAGE_SIZE = 4096;
// More new pages than one change needs to split the tree from leaf to root.
constexpr off_t SPLIT_PAGES = 16;
constexpr off_t RESERVE_STEP = 256 << 10;

void logMessage(const DB_ENV*, const char*, const char* message) {
    LOG(logger, DEBUG, "%s", message);
}

void keepBreakdown(DB_ENV* environment, uint32_t event, void* information) {
    int& breakdown = *static_cast<int*>(environment->app_private);
    // Only the first panic event tells the reason.
    if (event == DB_EVENT_PANIC && breakdown == 0) breakdown = *static_cast<int*>(information);
}

// Whether the error means a damaged file. A full disk, missing rights, too many open files and the
// like have errno values of their own.
bool isDamage(int code) { return code < 0 || code == EINVAL || code == ENOENT; }

int openFlags(BTreeFile::Mode mode) {
    switch (mode) {
        case BTreeFile::Mode::write:
            return O_RDWR | O_CREAT;
        case BTreeFile::Mode::truncate:
            return O_RDWR | O_CREAT | O_TRUNC;
        default:
            return O_RDONLY;
    }
}

// Removes all files in the directory. Returns false and sets errno on failure.
bool emptyDirectory(const std::string& path) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(path, error))
        if (!std::filesystem::remove(entry, error)) break;
    errno = error.value();
    return !error;
}

Descriptor openDirectory(const std::string& path) {
    return Descriptor(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

void require(bool done, const std::string& call) {
    if (const int error = errno; !done) throw IOException(call + ": " + safeStrerror(error), error);
}

std::string logOf(const std::string& path) { return path + ".log"; }

// A private temporary directory in memory. The destructor removes it with its contents.
struct MemoryFolder {
    explicit MemoryFolder(const std::string& call) { require(mkdtemp(path.data()), call); }
    MemoryFolder(const MemoryFolder&) = delete;
    MemoryFolder& operator=(const MemoryFolder&) = delete;
    ~MemoryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }

    std::string path = "/dev/shm/velmorix.store.XXXXXX";
};

}  // namespace

void BTreeFile::LockedDirectory::lock(const std::string& path, const std::string& call) {
    require(mkdir(path.c_str(), 0700) == 0 || errno == EEXIST, call);
    descriptor = openDirectory(path);
    require(descriptor >= 0, call);
    // The last holder of the lock may have removed the directory.
    struct stat status;
    if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 || fstat(descriptor, &status) != 0 ||
        status.st_nlink == 0)
        throw IOException(call + ": in use by another process", EBUSY);
}

BTreeFile::LockedDirectory::~LockedDirectory() {
    if (descriptor >= 0) flock(descriptor, LOCK_UN);
}

BTreeFile::BTreeFile(const std::string& path, Mode mode, mode_t permissions)
    : m_path(path),
      m_mode(mode),
      m_permissions(permissions),
      m_call(VS("dbopen(%s, %x)", path.c_str(), openFlags(mode))) {
    const std::string log = logOf(path);
    const auto isMissing = [&] {
        const bool missing = access(path.c_str(), F_OK) != 0;
        require(!missing || errno == ENOENT, m_call);
        return missing;
    };
    require(mode != Mode::read || !isMissing(), m_call);
    m_log.lock(log, m_call);

    if (mode == Mode::truncate || isMissing()) {
        // The file goes first: a file without its log is damaged, a log without a file is harmless.
        require(unlink(path.c_str()) == 0 || errno == ENOENT, m_call);
        require(emptyDirectory(log), m_call);
        open();
        check(checkpoint());
        // From here on a missing file means a new store, even after a power cut.
        require(fsync(m_log.descriptor) == 0 && fsync(openDirectory(log + "/..")) == 0, m_call);
        return;
    }
    try {
        open();
    } catch (const IOException& error) {
        if (error.rc() != ENOSPC && error.rc() != EDQUOT) throw;
        LOG(logger, WARN, "%s. It can only be read until there is room.", error.what());
        openCopy();
    }
}

void BTreeFile::open() {
    try {
        check(openEnvironment(logOf(m_path)));
        check(openTree("../" + m_path.substr(m_path.rfind('/') + 1), m_mode));
    } catch (...) {
        close();
        throw;
    }
}

void BTreeFile::openCopy() {
    const MemoryFolder folder(m_call);
    const std::string name = m_path.substr(m_path.rfind('/') + 1), copy = folder.path + "/" + name;
    std::error_code error;
    std::filesystem::copy(m_path, copy, error);
    if (!error) std::filesystem::copy(logOf(m_path), logOf(copy), error);
    if (error)
        throw IOException(
            m_call + ": the disk is full, and no copy could be made: " + error.message(), ENOSPC);
    check(openEnvironment(logOf(copy)));
    close();
    // Without an environment the open file needs neither its log nor its name.
    check(openTree(copy, Mode::read));
    m_copy = std::move(m_tree);
}

void BTreeFile::close() {
    m_tree.reset();
    m_environment.reset();
    m_breakdown = 0;
}

void BTreeFile::check(int code) const {
    if (code != 0) fail(m_call, code);
}

int BTreeFile::prepareChange(size_t size) {
    if (m_copy) {
        if (GetFreeSpaceSize(m_path) == 0u) return ENOSPC;
        open();
        m_copy.reset();
    }
    return m_mode == Mode::read ? 0 : reservePages(size);
}

// Reserves disk space for the pages of a change. Changed pages wait in the cache, and any later
// read may have to write them out, which must not fail on a full disk.
int BTreeFile::reservePages(size_t size) {
    DB_MPOOLFILE* pages = m_tree->get_mpf(m_tree.get());
    db_pgno_t last = 0;
    if (const int error = pages->get_last_pgno(pages, &last)) return error;
    const off_t needed = (off_t{last} + SPLIT_PAGES) * PAGE_SIZE + 2 * static_cast<off_t>(size);
    if (needed <= m_reserved) return 0;
    int file = -1;
    if (const int error = m_tree->fd(m_tree.get(), &file)) return error;
    const off_t end = needed + RESERVE_STEP;
    // Some file systems can't reserve space. There a full disk shows only at the write.
    if (fallocate(file, FALLOC_FL_KEEP_SIZE, m_reserved, end - m_reserved) != 0 &&
        (errno == ENOSPC || errno == EDQUOT))
        return errno;
    m_reserved = end;
    return 0;
}

int BTreeFile::checkpoint() {
    return m_copy ? 0 : m_environment->txn_checkpoint(m_environment.get(), 0, 0, 0);
}

uint64_t BTreeFile::logGrowth() const {
    DB_LOG_STAT* status = nullptr;
    if (m_copy || m_environment->log_stat(m_environment.get(), &status, 0) != 0) return 0;
    const uint64_t growth = (uint64_t{status->st_wc_mbytes} << 20) + status->st_wc_bytes;
    free(status);
    return growth;
}

bool BTreeFile::remove(const std::string& path) {
    const std::string call = "unlink(" + path + ")", log = logOf(path);
    const auto isMissing = [](const std::string& name) {
        return access(name.c_str(), F_OK) != 0 && errno == ENOENT;
    };
    // Without a log the store can't be open, and a full disk has no space to create the log.
    LockedDirectory locked;
    const bool hasLog = !isMissing(log);
    if (hasLog) locked.lock(log, call);
    const bool wasThere = unlink(path.c_str()) == 0;
    require(wasThere || errno == ENOENT, call);
    if (hasLog) require(emptyDirectory(log) && rmdir(log.c_str()) == 0, call);
    return wasThere;
}

int BTreeFile::openEnvironment(const std::string& directory) {
    DB_ENV* environment;
    if (const int error = db_env_create(&environment, 0)) return error;
    m_environment.reset(environment);
    environment->app_private = &m_breakdown;
    environment->set_event_notify(environment, keepBreakdown);
    environment->set_errcall(environment, logMessage);
    environment->set_cachesize(environment, 0, CACHE_SIZE, 1);
    environment->set_lg_max(environment, LOG_FILE_SIZE);
    environment->log_set_config(environment, DB_LOG_AUTO_REMOVE, 1);
    environment->set_flags(environment, DB_TXN_WRITE_NOSYNC, 1);
    return environment->open(
        environment, directory.c_str(),
        DB_PRIVATE | DB_CREATE | DB_RECOVER | DB_INIT_TXN | DB_INIT_LOG | DB_INIT_MPOOL, 0600);
}

int BTreeFile::openTree(const std::string& name, Mode mode) {
    DB* tree;
    if (const int error = db_create(&tree, m_environment.get(), 0)) return error;
    m_tree.reset(tree);
    tree->set_pagesize(tree, PAGE_SIZE);
    tree->set_flags(tree, DB_CHKSUM);
    return tree->open(
        tree, nullptr, name.c_str(), nullptr, DB_BTREE,
        (m_environment ? DB_AUTO_COMMIT : 0) | (mode == Mode::read ? DB_RDONLY : DB_CREATE),
        m_permissions);
}

// Berkeley DB frees a broken environment only when told to ignore the panic. It would then write
// the changed pages, which may take hours when files can't be opened. The log has all changes
// anyway.
void BTreeFile::Close::operator()(DB* tree) const {
    DB_MPOOLFILE* pages = tree->get_mpf(tree);
    pages->set_flags(pages, DB_MPOOL_NOFILE, 1);
    DB_ENV* environment = tree->get_env(tree);
    environment->set_flags(environment, DB_NOPANIC, 1);
    tree->close(tree, 0);
}

void BTreeFile::Close::operator()(DB_ENV* environment) const { environment->close(environment, 0); }

void BTreeFile::fail(const std::string& call, int code) const {
    const int cause = code == DB_RUNRECOVERY && isBroken() ? m_breakdown : code;
    if (isDamage(cause))
        throw BadDataException(call + ": file or log is damaged: " + db_strerror(cause), cause);
    throw IOException(call + ": " + db_strerror(cause), cause);
}

}  // namespace zorv
