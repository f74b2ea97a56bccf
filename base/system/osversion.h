// Which operating system this is.
#pragma once

#include <sys/utsname.h>

#include <string>

namespace zorv {

// What couldn't be told is "unknown".
struct OSRevision {
    std::string name = "unknown";
    std::string major = "unknown";
    std::string minor = "unknown";
    // "standard", "server" or "desktop".
    std::string edition = "unknown";

    // As in "12.0"; "unknown" when the name is.
    std::string version() const;
    // The numbers that `major` and `minor` begin with; 0 when they begin with none.
    int majorNumber() const;
    int minorNumber() const;
};

// Reads the host's release files, anew with each call.
OSRevision OSVersion();
// The same for a kernel of that name.
OSRevision DetectOSRev(const utsname& kernel);

}  // namespace zorv
