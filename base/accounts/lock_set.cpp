#include "base/accounts/lock_set.h"

#include <fcntl.h>
#include <signal.h>

#include <algorithm>
#include <array>

#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/system/file_lock.h"
#include "safe/read_file.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

// The C library's `lckpwdf` locks this file, which always stays.
constexpr char PASSWORD_LOCK[] = "/etc/.pwd.lock";
// The mere existence of one of these files is the lock.
constexpr std::array LOCK_FILES{"/etc/ptmp", "/etc/gtmp", "/etc/group.lock"};
// Any user who can read a file can hold a lock on it, and so block every password change.
constexpr mode_t LOCK_MODE = 0600;
constexpr size_t LONGEST_PID_TEXT = 32;

bool reportFailure(const char* action, const std::string& path) {
    LOG(logger, INFO,
        "Failed to %s lock file '%s' (errno:%d), unable to continue to acquire locks!", action,
        path.c_str(), errno);
    return false;
}

bool takeWriteLock(int file, const std::string& path) {
    if (probeWriteLock(file) == 0) return true;
    LOG(logger, INFO,
        "Failed to acquire lock for lockfile '%s', unable to continue to acquire locks!",
        path.c_str());
    return false;
}

// Returns whether the lock file's process has ended. A file without a process id never counts as
// abandoned, since an editor keeps its work in /etc/ptmp.
bool isAbandoned(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    std::string text;
    if (file < 0 || readAll(file, &text, LONGEST_PID_TEXT) != 0) return false;
    const auto owner = parseNumber<pid_t>(trim(text.c_str()));
    // A file with this process's own id was left by another process before the last boot.
    return owner > 0 && (owner == getpid() || (kill(*owner, 0) != 0 && errno == ESRCH));
}

}  // namespace

AccountFileLockSet::~AccountFileLockSet() {
    for (; !m_created.empty(); m_created.pop_back()) unlink(m_created.back().first.c_str());
}

// Under the first lock, nobody else takes over an abandoned file at the same time.
bool AccountFileLockSet::acquireAll() {
    return lockPasswordFiles() &&
           std::ranges::all_of(LOCK_FILES, [&](const char* path) { return createLockFile(path); });
}

bool AccountFileLockSet::lockPasswordFiles() {
    m_passwordLock = Descriptor(open(PASSWORD_LOCK, O_RDWR | O_CREAT | O_CLOEXEC, LOCK_MODE));
    if (m_passwordLock < 0) return reportFailure("open", PASSWORD_LOCK);
    return takeWriteLock(m_passwordLock, PASSWORD_LOCK);
}

// The file gets its name only when it holds our id, as the host's tools write it, so that a crash
// never leaves a lock without an owner.
bool AccountFileLockSet::createLockFile(const std::string& path) {
    if (isAbandoned(path)) {
        LOG(logger, INFO, "Taking over lock file '%s' of a process that has ended", path.c_str());
        unlink(path.c_str());
    }
    const AutoFileDelete draft(path + ".new");
    unlink(draft.path().c_str());
    Descriptor file(open(draft.path().c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, LOCK_MODE));
    const std::string owner = std::to_string(getpid()) + '\0';
    if (file < 0 || write(file, owner.data(), owner.size()) != std::ssize(owner))
        return reportFailure("create", path);
    if (!takeWriteLock(file, path)) return false;

    if (link(draft.path().c_str(), path.c_str()) == 0) {
        m_created.emplace_back(path, std::move(file));
        return true;
    }
    if (errno != EEXIST) return reportFailure("create", path);
    LOG(logger, INFO, "Lock file '%s' already exist, unable to continue to acquire locks!",
        path.c_str());
    return false;
}

}  // namespace zorv
