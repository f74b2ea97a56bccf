#include "base/object/btree_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {

static LogCategory logger("util.dbstore");

namespace {

constexpr uint32_t CACHE_SIZE = 16 << 20;
constexpr uint32_t LOG_FILE_SIZE = 1 << 20;
// Disks write blocks of this size whole or not at all, and the library counts on that for its
// pages.
constexpr uint32_t PAGE_SIZE = 4096;

void logMessage(const DB_ENV*, const char*, const char* message) {
    LOG(logger, DEBUG, "%s", message);
}

void keepBreakdown(DB_ENV* environment, uint32_t event, void* information) {
    int& breakdown = *static_cast<int*>(environment->app_private);
    // Only the first one tells the reason.
    if (event == DB_EVENT_PANIC && breakdown == 0) breakdown = *static_cast<int*>(information);
}

// A full disk, missing rights, too many open files and the like have errno values of their own.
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

// False with errno.
bool emptyDirectory(const std::string& path) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(path, error))
        if (!std::filesystem::remove(entry, error)) break;
    errno = error.value();
    return !error;
}

Descriptor openDirectory(const std::string& path) {
    return Descriptor(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

void require(bool done, const std::string& call) {
    if (const int error = errno; !done) throw IOException(call + ": " + safeStrerror(error), error);
}

std::string logOf(const std::string& path) { return path + ".log"; }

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

BTreeFile::BTreeFile(const std::string& path, Mode mode, mode_t permissions) {
    const std::string call = VS("dbopen(%s, %x)", path.c_str(), openFlags(mode));
    const auto check = [&](int code) {
        if (code != 0) fail(call, code);
    };
    const std::string log = logOf(path);
    const auto isMissing = [&] {
        const bool missing = access(path.c_str(), F_OK) != 0;
        require(!missing || errno == ENOENT, call);
        return missing;
    };

    require(mode != Mode::read || !isMissing(), call);
    m_log.lock(log, call);

    const bool fresh = mode == Mode::truncate || isMissing();
    if (fresh) {
        // In this order: a file without its log is damaged, a log without its file is nothing.
        require(unlink(path.c_str()) == 0 || errno == ENOENT, call);
        require(emptyDirectory(log), call);
    }
    check(openEnvironment(log));
    check(openTree("../" + path.substr(path.rfind('/') + 1), mode, permissions));
    if (fresh) {
        check(checkpoint());
        // From here on a missing file means a new store, even after a power cut.
        require(fsync(m_log.descriptor) == 0 && fsync(openDirectory(log + "/..")) == 0, call);
    }
}

bool BTreeFile::remove(const std::string& path) {
    const std::string call = "unlink(" + path + ")", log = logOf(path);
    const auto isMissing = [](const std::string& name) {
        return access(name.c_str(), F_OK) != 0 && errno == ENOENT;
    };
    // Without a log nobody has the store open, and a full disk has no room to make one.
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

int BTreeFile::openTree(const std::string& name, Mode mode, mode_t permissions) {
    DB* tree;
    if (const int error = db_create(&tree, m_environment.get(), 0)) return error;
    m_tree.reset(tree);
    tree->set_pagesize(tree, PAGE_SIZE);
    tree->set_flags(tree, DB_CHKSUM);
    return tree->open(tree, nullptr, name.c_str(), nullptr, DB_BTREE,
                      DB_AUTO_COMMIT | (mode == Mode::read ? DB_RDONLY : DB_CREATE), permissions);
}

// The library frees the memory of a broken environment only when told to forget that, and would
// then write its pages, which may take hours when files can't be opened. The log has all changes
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
