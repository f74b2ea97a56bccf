// Detects the operating system and its version.
#pragma once

#include <sys/utsname.h>

#include <string>

namespace zorv {

// A field that could not be detected is "unknown".
struct OSRevision {
    std::string name = "unknown";
    std::string major = "unknown";
    std::string minor = "unknown";
    // "standard", "server" or "desktop".
    std::string edition = "unknown";

    // The major and minor version, such as "12.0"; "unknown" when the name is unknown.
    std::string version() const;
    // The numbers that `major` and `minor` begin with; 0 when they begin with none.
    int majorNumber() const;
    int minorNumber() const;
};

// Detects this host's operating system. Every call reads the release files in /etc again.
OSRevision OSVersion();
// Like `OSVersion`, with `kernel` in place of the result of `uname`.
OSRevision DetectOSRev(const utsname& kernel);

}  // namespace zorv
