// Locks on whole files between processes. They belong to the process: they end when it does, and
// also when it closes any descriptor of the file.
#pragma once

#include <sys/types.h>

#include <string>

#include "safe/descriptor.h"

namespace zorv {

// Takes the write lock without waiting. Returns 0 when this process holds it now, the process id
// of whoever else holds it, or -1 with errno; EAGAIN when the holder can't be told.
pid_t probeWriteLock(int descriptor);
// 0, or -1 with errno.
int releaseWriteLock(int descriptor);

// Opens a lock file, or makes it; what else stands at the path is removed. The file is locked or
// not as `lock` says (see `probeWriteLock`). A `mode` other than 0 is given to it.
Descriptor openAndLockFile(const std::string& path, pid_t& lock, mode_t mode = 0);

}  // namespace zorv
