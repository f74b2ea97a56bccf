// Whole-file locks between processes (fcntl locks). A lock belongs to the process: it is released
// when the process ends, and also when the process closes any descriptor of the file.
#pragma once

#include <sys/types.h>

#include <string>

#include "safe/descriptor.h"

namespace zorv {

// Tries to take the write lock, without waiting. Returns 0 when this process now holds it, the
// process id of another holder, or -1 with errno. EAGAIN means that the holder's id is unknown, as
// when it runs in another container.
pid_t probeWriteLock(int descriptor);
// Releases the lock. Returns 0, or -1 with errno.
int releaseWriteLock(int descriptor);

// Opens or creates a lock file and tries to lock it; `lock` receives the result of
// `probeWriteLock`. Anything at `path` that is not a regular file is removed first. A `mode` other
// than 0 becomes the file's mode. The descriptor is negative when the file can't be opened.
Descriptor openAndLockFile(const std::string& path, pid_t& lock, mode_t mode = 0);

}  // namespace zorv
