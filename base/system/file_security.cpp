/*
 * Walks a path as the kernel resolves it and judges the owner and mode of each directory on the
 * way. `follow` records the first weak directory instead of throwing, so that
 * `DoWorldWritableCheck` can refuse it while `DoFileSecChk` can answer a weak way to a link by
 * returning the link's target. `DoFileSecChk` first judges the file itself and then has the
 * directories of the final path checked.
 */
#include "base/system/file_security.h"

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "safe/secure_open.h"

namespace zorv {
namespace {

LogCategory logger("util.file");

// As many as the kernel follows.
constexpr int MAX_LINKS = 40;

[[noreturn]] void refuse(const std::string& path, int reason, const char* why) {
    LOG(logger, DEBUG, "DoFileSecChk %s: %s", path.c_str(), why);
    throw FileSecurityException(path, reason);
}

void requireAbsolute(const std::string& path) {
    if (!path.starts_with('/'))
        refuse(path, SECURE_OPEN_INVALID, "The path specified must be an absolute path");
}

// Uses `lstat`, so a link is described itself and not its target. The errno value is kept before
// logging can change it.
struct stat statusOf(const std::string& path) {
    struct stat status;
    if (lstat(path.c_str(), &status) == 0) return status;
    const int error = errno;
    LOG_ERRNO(logger, DEBUG, error, "DoFileSecChk: Cannot check %s", path.c_str());
    throw FileSecurityException(path,
                                error == EACCES ? SECURE_OPEN_NO_PERMISSION : SECURE_OPEN_MISSING);
}

// The reason why another user could change the directory's entries; SECURE_OPEN_OK when none could.
int weaknessOf(const std::string& directory) {
    const struct stat status = statusOf(directory);
    // A sticky directory such as one with mode 01777 is refused too, as the bit for others is set
    // there as well.
    if (status.st_mode & S_IWOTH) return SECURE_OPEN_WRITABLE_BY_OTHERS;
    return isSafeSystemUid(status.st_uid) ? SECURE_OPEN_OK : SECURE_OPEN_NOT_ROOT_OWNED;
}

struct Way {
    std::string target;
    // The first directory that can't be trusted.
    std::string weakDirectory;
    // While this is SECURE_OPEN_OK, `weakDirectory` is merely the last directory entered.
    int weakness = SECURE_OPEN_OK;
};

// Goes from the root to `path` as the kernel does, link by link.
Way follow(const std::string& path) {
    Way way;
    std::filesystem::path reached;
    const auto enter = [&](const std::filesystem::path& directory) {
        reached = directory;
        // The walk goes on after a weak directory, as the target is still wanted, but the first
        // fault is the one kept.
        if (way.weakness != SECURE_OPEN_OK) return;
        way.weakness = weaknessOf(directory);
        way.weakDirectory = directory;
    };
    // The path components that are still to be resolved; the next one is at the back.
    std::vector<std::string> names;
    const auto turnTo = [&](const std::string& next) {
        if (next.starts_with('/')) enter("/");
        const std::vector<std::string> more = tokenize(next, "/");
        // Reversed, because names are taken from the back: "a/b" is stored as "b", "a", ahead of
        // what was pending before.
        names.insert(names.end(), more.rbegin(), more.rend());
    };

    turnTo(path);
    for (int links = 0; !names.empty();) {
        const std::string name = std::move(names.back());
        names.pop_back();
        if (name == ".") continue;
        // `reached` holds no links, so ".." means the real parent: behind a link to
        // /srv/open/inner it leads to /srv/open. The parent of "/" is "/".
        const std::filesystem::path here = name == ".." ? reached.parent_path() : reached / name;
        const struct stat status = statusOf(here);
        if (S_ISLNK(status.st_mode)) {
            // The count covers the whole walk, so a link that points to itself ends at the 41st
            // step.
            if (++links > MAX_LINKS) throw FileSecurityException(path, SECURE_OPEN_SYMBOLIC_LINK);
            // `reached` stays at the directory that holds the link, which is where a relative
            // target starts.
            turnTo(std::filesystem::read_symlink(here));
        } else if (S_ISDIR(status.st_mode)) {
            enter(here);
        } else {
            reached = here;
        }
    }
    way.target = reached;
    return way;
}

}  // namespace

std::string DoWorldWritableCheck(const std::string& path) {
    requireAbsolute(path);
    const Way way = follow(path);
    if (way.weakness != SECURE_OPEN_OK)
        throw FileSecurityException(way.weakDirectory, way.weakness);
    return way.target;
}

std::string DoFileSecChk(const std::string& path, int checks) {
    requireAbsolute(path);
    struct stat status = statusOf(path);
    std::string file = path;
    std::string usable = path;
    const auto checkOwner = [&] {
        if ((checks & CHECK_OWNER_AND_MODE) && !isSafeSystemUid(status.st_uid))
            refuse(file, SECURE_OPEN_NOT_ROOT_OWNED, "Owner must be root.");
    };
    // Judges the link itself when `path` is one; the second call below judges its target.
    checkOwner();
    if ((checks & FOLLOW_SYMLINK) && S_ISLNK(status.st_mode)) {
        const Way way = follow(path);
        file = way.target;
        if (way.weakness != SECURE_OPEN_OK) usable = file;
        status = statusOf(file);
        checkOwner();
    }

    if ((checks & CHECK_OWNER_AND_MODE) && (status.st_mode & (S_IWGRP | S_IWOTH)))
        refuse(file, SECURE_OPEN_WRITABLE_BY_OTHERS,
               "Must not be writable by group or other users.");
    // A link that was not to be followed still has its own `lstat` status here and is refused.
    if (!S_ISREG(status.st_mode)) refuse(file, SECURE_OPEN_NOT_REGULAR, "Not a regular file.");
    if ((checks & MUST_BE_EXECUTABLE) && !(status.st_mode & S_IXUSR))
        refuse(file, SECURE_OPEN_NO_PERMISSION, "Not a executable file.");
    // For a followed link this covers the target's directories alone, so a weak directory on the
    // way to the link is no reason to refuse.
    DoWorldWritableCheck(file);
    return usable;
}

}  // namespace zorv
