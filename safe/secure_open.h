// Opening files only when they are what the caller expects: regular, and not to be swapped or
// edited by other users. All tests are made on the open descriptor.
#pragma once

#include <sys/types.h>

#include <cstdio>

// The system's own accounts: what they own is trusted like root's.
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

// What a caller accepts all the same.
enum SecureOpenRelax : int {
    ALLOW_SYMBOLIC_LINK = 1,
    ALLOW_HARD_LINKS = 2,
    ALLOW_WRITABLE_BY_OTHERS = 4,
    ALLOW_ANY_OWNER = 8,
    ALLOW_ANY = 15,
};

enum class WriteMode : int { replace = 0, append = 1, create = 2 };

// All of these return -1 or null on failure. `result` is always written. Descriptors are
// close-on-exec and, so that a FIFO can't hang the caller, non-blocking.
int SecureOpen(const char* path, int openFlags, mode_t mode, int relaxed, int* result);

int SecureOpenForReading(const char* path, int* result);
int OpenForReading(const char* path, int* result);
FILE* SecureFOpenForReading(const char* path, int* result);
FILE* FOpenForReading(const char* path, int* result);

int SecureOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
int OpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
FILE* SecureFOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
FILE* FOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result);
