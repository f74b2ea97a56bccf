#include "base/system/file_lock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "safe/secure_open.h"

namespace zorv {
namespace {

struct flock wholeFile(short type) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    return lock;
}

int openLockFile(const std::string& path) {
    struct stat named;
    if (lstat(path.c_str(), &named) == 0 && !S_ISREG(named.st_mode)) remove(path.c_str());
    int result;
    return SecureOpen(path.c_str(), O_RDWR | O_CREAT, 0700,
                      ALLOW_ANY_OWNER | ALLOW_WRITABLE_BY_OTHERS, &result);
}

}  // namespace

pid_t probeWriteLock(int descriptor) {
    for (;;) {
        struct flock lock = wholeFile(F_WRLCK);
        if (fcntl(descriptor, F_SETLK, &lock) == 0) return 0;
        if (errno != EAGAIN && errno != EACCES) return -1;
        if (fcntl(descriptor, F_GETLK, &lock) != 0) return -1;
        // The holder may have let go in between.
        if (lock.l_type == F_UNLCK) continue;
        if (lock.l_pid > 0) return lock.l_pid;
        // It lives in another container.
        errno = EAGAIN;
        return -1;
    }
}

int releaseWriteLock(int descriptor) {
    struct flock lock = wholeFile(F_UNLCK);
    return fcntl(descriptor, F_SETLK, &lock);
}

Descriptor openAndLockFile(const std::string& path, pid_t& lock, mode_t mode) {
    lock = -1;
    Descriptor file(openLockFile(path));
    if (file < 0) return file;
    if (mode != 0 && fchmod(file, mode) != 0) return Descriptor();
    lock = probeWriteLock(file);
    return file;
}

}  // namespace zorv
