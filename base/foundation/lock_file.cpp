#include "base/foundation/lock_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <thread>

#include "safe/clock.h"

namespace zorv {

namespace {

constexpr int FLAGS = O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
constexpr time_t STALE_AFTER = 60;
constexpr std::chrono::milliseconds PAUSE{10};

bool isStale(int descriptor) {
    struct stat file;
    return fstat(descriptor, &file) == 0 && wallSeconds() - file.st_atime > STALE_AFTER;
}

// Several processes may find the same stale file; `flock` lets only one of them take it over. A
// file that `path` no longer names has been released meanwhile.
bool isOurs(int descriptor, const std::string& path) {
    struct stat opened, named;
    return flock(descriptor, LOCK_EX | LOCK_NB) == 0 && fstat(descriptor, &opened) == 0 &&
           lstat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
           opened.st_ino == named.st_ino;
}

}  // namespace

int LockFile::create(Deadline deadline) {
    for (;;) {
        int descriptor = open(m_path.c_str(), FLAGS | O_CREAT | O_EXCL, 0200);
        const bool isNew = descriptor >= 0;
        if (!isNew) {
            if (errno != EEXIST) return errno;
            descriptor = open(m_path.c_str(), FLAGS);
        }
        if (descriptor >= 0) {
            if ((isNew || isStale(descriptor)) && isOurs(descriptor, m_path)) {
                futimens(descriptor, nullptr);
                m_descriptor = descriptor;
                return 0;
            }
            close(descriptor);
        }
        if (deadline.hasPassed()) return EEXIST;
        std::this_thread::sleep_for(PAUSE);
    }
}

void LockFile::release() {
    if (m_descriptor < 0) return;
    // In this order, or another process could take the file over before its name is gone.
    unlink(m_path.c_str());
    close(m_descriptor);
    m_descriptor = -1;
}

}  // namespace zorv
