// Opens files only when they can be trusted. By default the file must be regular, no symbolic link,
// without further hard links, owned by a system account and not world-writable. The checks are made
// on the open descriptor, so the file can't be swapped in between.
#pragma once

#include <sys/types.h>

#include <cstdio>

// Whether `user` is a system account (ids 0 to 4), whose files are trusted like root's.
constexpr bool isSafeSystemUid(uid_t user) { return user < 5; }

// Why a file was refused. The numbers are stored and reported.
enum SecureOpenResult : int {
    SECURE_OPEN_OK = 0,
    SECURE_OPEN_MISSING = 1,
    SECURE_OPEN_NOT_ROOT_OWNED = 2,  // see isSafeSystemUid
    SECURE_OPEN_WRITABLE_BY_OTHERS = 3,
    SECURE_OPEN_NO_PERMISSION = 4,
    SECURE_OPEN_SYMBOLIC_LINK = 5,
    SECURE_OPEN_HARD_LINKS = 6,
    SECURE_OPEN_INVALID = 7,
    SECURE_OPEN_EXISTS = 8,
    SECURE_OPEN_NOT_REGULAR = 9,
    SECURE_OPEN_WOULD_BLOCK = 10,
    SECURE_OPEN_FAILED = 11,
};

// Flags for the `relaxed` argument of `SecureOpen`; each turns one check off.
enum SecureOpenRelax : int {
    ALLOW_SYMBOLIC_LINK = 1,
    ALLOW_HARD_LINKS = 2,
    ALLOW_WRITABLE_BY_OTHERS = 4,
    ALLOW_ANY_OWNER = 8,
    ALLOW_ANY = 15,
};

// What to do with an existing file: unlink it first, append to it, or fail.
enum class WriteMode : int { replace = 0, append = 1, create = 2 };

// The "Secure" functions make all checks that `relaxed` doesn't turn off; the others only require a
// regular file. All return -1 or null on failure, and always store a SecureOpenResult in `result`.
// Descriptors are close-on-exec, and non-blocking so that a FIFO can't hang the caller.
int SecureOpen(const char* path, int openFlags, mode_t mode, int relaxed, int* result);

int SecureOpenForReading(const char* path, int* result);
int OpenForReading(const char* path, int* result);
FILE* SecureFOpenForReading(const char* path, int* result);
FILE* FOpenForReading(const char* path, int* result);

int SecureOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
int OpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
FILE* SecureFOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
FILE* FOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
