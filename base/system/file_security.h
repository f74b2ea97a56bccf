// Checks whether root may run, or trust the content of, a file that an administrator has named.
//
// Every directory on the way to the file must belong to a system account (see `isSafeSystemUid`)
// and must not be world-writable, or another user could swap the file. When a check fails, both
// functions throw FileSecurityException with the file or directory at fault.
#pragma once

#include <string>

namespace zorv {

enum FileSecCheck : int {
    MUST_BE_EXECUTABLE = 1,
    // The file must belong to a system account, and must not be writable by its group or by others.
    CHECK_OWNER_AND_MODE = 2,
    // The path may be a symbolic link, whose target is then checked.
    FOLLOW_SYMLINK = 4,
};

// Checks a regular file at an absolute path; `checks` is a sum of FileSecCheck flags. Returns the
// path to use: `path` itself, or the target of the link when another user could change the link.
std::string DoFileSecChk(const std::string& path, int checks);

// Checks each directory that the kernel passes on the way to `path`, including the directories
// behind links. Returns the path with all links resolved.
std::string DoWorldWritableCheck(const std::string& path);

}  // namespace zorv
