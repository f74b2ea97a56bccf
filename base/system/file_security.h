// Whether a file that an administrator named can be trusted: root runs it, or believes it.
//
// Nobody but the system's own accounts may be able to put another file in its place, on any way
// that leads to it. Both functions throw FileSecurityException, with the file or the directory
// that is at fault, when that can't be said.
#pragma once

#include <string>

namespace zorv {

enum FileSecCheck : int {
    MUST_BE_EXECUTABLE = 1,
    // The file's owner is the system, and neither group nor others may write.
    CHECK_OWNER_AND_MODE = 2,
    // Without this a link is refused.
    FOLLOW_SYMLINK = 4,
};

// Returns the path to use: the one given, or where it leads when somebody could change a link.
std::string DoFileSecChk(const std::string& path, int checks);

// Looks at each directory in which the system looks something up on the way to `path`, those
// behind links included. Returns the path without links.
std::string DoWorldWritableCheck(const std::string& path);

}  // namespace zorv
