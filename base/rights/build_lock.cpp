/*
 * Serializes builds of the cache in two stages: a gate orders the threads of this process, then an
 * exclusive `flock` on a separate lock file orders the processes. The gate comes first in both
 * ways of taking the lock, and a `BuildLock` exists only once both are held. Its constructor can
 * therefore delete leftover temporary files.
 */
#include "base/rights/build_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <thread>

#include "base/foundation/abandoned_files.h"
#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/rights/xr_cache.h"

namespace zorv::sam {
namespace {

constexpr char LOCK_PATH[] = "/var/velmorix/xr.cache.lock";
// `flock` can't wait with a deadline.
constexpr std::chrono::milliseconds RETRY_INTERVAL{20};

Gate& gate() {
    // Created at first use and never destroyed, so threads that still run at process exit can use
    // it.
    static auto& instance = *new Gate("loading the authorization store");
    return instance;
}

Descriptor openLockFile() {
    // O_CLOEXEC matters here: a `flock` lasts as long as any copy of its descriptor, so a program
    // started during a build would otherwise keep the lock.
    Descriptor file(open(LOCK_PATH, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, XR_CACHE_MODE));
    if (file < 0) throwSystemError(std::string("Cannot open ") + LOCK_PATH);
    return file;
}

bool tryLock(int file) {
    if (flock(file, LOCK_EX | LOCK_NB) == 0) return true;
    if (errno != EWOULDBLOCK) throwSystemError(std::string("Cannot lock ") + LOCK_PATH);
    return false;
}

}  // namespace

BuildLock::BuildLock(Gate::Pass pass, Descriptor file)
    : m_pass(std::move(pass)), m_file(std::move(file)) {
    // Must stay behind both locks. Without them, this could delete the file that another build is
    // still writing.
    removeAbandonedReplacements(XR_CACHE_PATH, XR_CACHE_BUILD_MARK);
}

BuildLock BuildLock::acquire(Deadline deadline) {
    Gate::Pass pass = gate().enter(deadline);
    Descriptor file = openLockFile();
    while (!tryLock(file)) {
        // Checked after an attempt, so a free file is locked even if the gate used up the time.
        if (deadline.hasPassed())
            throw TimeoutException("Another process is still loading the authorization store",
                                   result::IN_PROGRESS);
        std::this_thread::sleep_for(RETRY_INTERVAL);
    }
    return {std::move(pass), std::move(file)};
}

std::optional<BuildLock> BuildLock::tryAcquire() {
    Gate::Pass pass = gate().tryEnter();
    if (!pass) return std::nullopt;
    Descriptor file = openLockFile();
    if (!tryLock(file)) return std::nullopt;
    return BuildLock(std::move(pass), std::move(file));
}

}  // namespace zorv::sam
