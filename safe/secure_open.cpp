/*
 * Opens files and accepts them only after checking what was really opened. The public functions
 * choose flags and a set of relaxations and end in `SecureOpen`, which opens, checks, retries when
 * the path was replaced meanwhile, and truncates last. Failures pass through `fail`, which closes
 * the descriptor and stores the code, so a caller gets either an open file or -1 (null for
 * streams) with the reason in `result`.
 */
#include "safe/secure_open.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace {

// An internal result: the path names another file than the one just opened, so the open is tried
// again. After MOST_TRIES it becomes SECURE_OPEN_FAILED.
constexpr int REPLACED = -1;
// With a pause of 1 ms between tries, a path that keeps changing costs about 50 ms or a little
// more.
constexpr int MOST_TRIES = 50;

int resultOf(int error) {
    switch (error) {
        case ENOENT:
            return SECURE_OPEN_MISSING;
        case EACCES:
            return SECURE_OPEN_NO_PERMISSION;
        case EINVAL:
            return SECURE_OPEN_INVALID;
        case EEXIST:
            return SECURE_OPEN_EXISTS;
        case EAGAIN:
            return SECURE_OPEN_WOULD_BLOCK;
        case ELOOP:
            return SECURE_OPEN_SYMBOLIC_LINK;
        // What writing to a directory, and to a FIFO that nobody reads, gives.
        case EISDIR:
        case ENXIO:
            return SECURE_OPEN_NOT_REGULAR;
        default:
            return SECURE_OPEN_FAILED;
    }
}

// Examines the open descriptor first and then the path, and compares the two. The type and
// identity checks hold whatever `relaxed` says; the link count, the write permission and the owner
// can be waived.
int checkOpened(const char* path, int descriptor, int relaxed) {
    struct stat opened, named;
    if (fstat(descriptor, &opened) != 0) return resultOf(errno);
    if (!S_ISREG(opened.st_mode)) return SECURE_OPEN_NOT_REGULAR;

    const bool follow = relaxed & ALLOW_SYMBOLIC_LINK;
    // Without following, this sees a link that took the path's place after the open.
    if (fstatat(AT_FDCWD, path, &named, follow ? 0 : AT_SYMLINK_NOFOLLOW) != 0)
        return resultOf(errno);
    if (S_ISLNK(named.st_mode)) return SECURE_OPEN_SYMBOLIC_LINK;
    // During a rename the old file's link count drops to 0 a moment before its name changes.
    if (named.st_dev != opened.st_dev || named.st_ino != opened.st_ino || opened.st_nlink == 0)
        return REPLACED;

    if (!(relaxed & ALLOW_HARD_LINKS) && opened.st_nlink != 1) return SECURE_OPEN_HARD_LINKS;
    if (!(relaxed & ALLOW_WRITABLE_BY_OTHERS) && (opened.st_mode & S_IWOTH))
        return SECURE_OPEN_WRITABLE_BY_OTHERS;
    if (!(relaxed & ALLOW_ANY_OWNER) && !isSafeSystemUid(opened.st_uid))
        return SECURE_OPEN_NOT_ROOT_OWNED;
    return SECURE_OPEN_OK;
}

// Callers compute `code` from errno before the call, so `close` can't spoil it. Pass -1 when there
// is nothing to close.
int fail(int descriptor, int code, int* result) {
    if (descriptor >= 0) close(descriptor);
    *result = code;
    return -1;
}

int openChecked(const char* path, int flags, mode_t mode, int relaxed, int* result) {
    const int descriptor = open(path, flags, mode);
    if (descriptor < 0) return fail(-1, resultOf(errno), result);
    *result = checkOpened(path, descriptor, relaxed);
    return *result == SECURE_OPEN_OK ? descriptor : fail(descriptor, *result, result);
}

int openForWriting(const char* path, mode_t mode, WriteMode how, int relaxed, int* result) {
    switch (how) {
        case WriteMode::replace:
            // A missing file is as good as a removed one. If another process creates the path
            // after this, O_EXCL makes the open fail with SECURE_OPEN_EXISTS instead of using that
            // file.
            if (unlink(path) != 0 && errno != ENOENT) return fail(-1, resultOf(errno), result);
            [[fallthrough]];
        case WriteMode::create:
            return SecureOpen(path, O_WRONLY | O_CREAT | O_EXCL, mode, relaxed, result);
        default:
            return SecureOpen(path, O_WRONLY | O_CREAT | O_APPEND, mode, relaxed, result);
    }
}

FILE* streamOf(int descriptor, const char* mode, int* result) {
    // `result` already holds the reason from the failed open.
    if (descriptor < 0) return nullptr;
    FILE* stream = fdopen(descriptor, mode);
    // A failed `fdopen` leaves the descriptor with the caller, so it is closed here. After success
    // it belongs to the stream, and `fclose` closes it.
    if (!stream) fail(descriptor, resultOf(errno), result);
    return stream;
}

// With `fdopen`, "w" doesn't truncate, so `SecureOpen` alone decides what happens to existing
// content.
const char* streamMode(WriteMode how) { return how == WriteMode::append ? "a" : "w"; }

}  // namespace

int SecureOpen(const char* path, int openFlags, mode_t mode, int relaxed, int* result) {
    // Truncation waits until the checks have passed; otherwise a file that is then rejected would
    // already be empty.
    const bool truncate = openFlags & O_TRUNC;
    // O_NONBLOCK keeps a FIFO without a writer from blocking the open before its type can be
    // checked. O_NOCTTY keeps a terminal from becoming the process's controlling one.
    int flags = (openFlags & ~O_TRUNC) | O_NONBLOCK | O_CLOEXEC | O_NOCTTY;
    if (!(relaxed & ALLOW_SYMBOLIC_LINK)) flags |= O_NOFOLLOW;

    int descriptor = openChecked(path, flags, mode, relaxed, result);
    // A rename between opening and checking is ordinary when files are replaced atomically, so it
    // is worth another try.
    for (int tries = 1; *result == REPLACED && tries < MOST_TRIES; ++tries) {
        usleep(1000);
        descriptor = openChecked(path, flags, mode, relaxed, result);
    }
    // REPLACED must not reach callers; its descriptor has been closed already.
    if (*result == REPLACED) *result = SECURE_OPEN_FAILED;
    if (descriptor < 0) return -1;
    if (truncate) {
        // O_RDONLY is 0, so it can be recognized only through the O_ACCMODE mask.
        if ((openFlags & O_ACCMODE) == O_RDONLY)
            return fail(descriptor, SECURE_OPEN_INVALID, result);
        if (ftruncate(descriptor, 0) != 0) return fail(descriptor, resultOf(errno), result);
    }
    return descriptor;
}

int SecureOpenForReading(const char* path, int* result) {
    return SecureOpen(path, O_RDONLY, 0, 0, result);
}

// Still refuses anything but a regular file, since `checkOpened` tests that before it looks at
// `relaxed`.
int OpenForReading(const char* path, int* result) {
    return SecureOpen(path, O_RDONLY, 0, ALLOW_ANY, result);
}

FILE* SecureFOpenForReading(const char* path, int* result) {
    return streamOf(SecureOpenForReading(path, result), "r", result);
}

FILE* FOpenForReading(const char* path, int* result) {
    return streamOf(OpenForReading(path, result), "r", result);
}

int SecureOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result) {
    return openForWriting(path, mode, how, 0, result);
}

int OpenForWriting(const char* path, mode_t mode, WriteMode how, int* result) {
    return openForWriting(path, mode, how, ALLOW_ANY, result);
}

FILE* SecureFOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result) {
    return streamOf(SecureOpenForWriting(path, mode, how, result), streamMode(how), result);
}

FILE* FOpenForWriting(const char* path, mode_t mode, WriteMode how, int* result) {
    return streamOf(OpenForWriting(path, mode, how, result), streamMode(how), result);
}
