// Counts the calls with which this program waits for the disk. Include it in one source file only.
#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

static std::atomic<int> syncs;

// These take the place of the C library's, also for Berkeley DB.
extern "C" [[gnu::visibility("default")]] int fsync(int descriptor) {
    ++syncs;
    return static_cast<int>(syscall(SYS_fsync, descriptor));
}

extern "C" [[gnu::visibility("default")]] int fdatasync(int descriptor) {
    ++syncs;
    return static_cast<int>(syscall(SYS_fdatasync, descriptor));
}
