/*
 * Opens the lock file and polls flock on it until the lock is free or the time is up.
 */
#include "cardrig/run_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <climits>
#include <cstdio>
#include <string>
#include <thread>

#include "base/foundation/logger.h"
#include "safe/deadline.h"
#include "safe/host.h"

namespace smartcard {

static zorv::LogCategory logger("redhat.cardrig");

RunLock::RunLock() {
    char folder[PATH_MAX];
    if (GetVelmoraTempDir(0, folder, sizeof folder) != 0) {
        fprintf(stderr, "Failed to obtain temp dir path, errno %d\n", errno);
        return;
    }
    const std::string path = folder + std::string("/brindlet.lock");
    // O_CLOEXEC keeps the descriptor out of programs that are started later; a child that
    // inherited it would go on holding the lock.
    m_file = Descriptor(
        open(path.c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600));
}

bool RunLock::take(Kind kind) {
    const Deadline deadline = Deadline::after(TIMEOUT);
    while (flock(m_file, (kind == Kind::shared ? LOCK_SH : LOCK_EX) | LOCK_NB) != 0) {
        // Saved at once, because the calls below may change errno. Only a busy lock is worth
        // another try; other errors end the wait.
        const bool isBusy = errno == EWOULDBLOCK;
        if (!isBusy || deadline.hasPassed()) {
            LOG(logger, DEBUG, "%s", isBusy ? "Timed out waiting for lock" : "Failed to lock file");
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    return true;
}

}  // namespace smartcard
