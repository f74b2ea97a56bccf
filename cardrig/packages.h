// The packages of the operating system that smart-card logon needs, as `rpm` knows them.
#pragma once

#include <string>

namespace smartcard {

struct PkgInfo {
    enum class Status { fine, versionTooOld, releaseTooOld, missing };

    const char* pkgName;
    // The package is needed from this major release of the operating system on.
    int minOsRelease;
    // The oldest version ("3.11.9") and package release that are accepted; null accepts any.
    const char* minVersion = nullptr;
    const char* minRelease = nullptr;

    // Checks the installed package. Unless the status is `fine`, `message` is set to a line that
    // says what is wrong.
    Status checkStatus(int osRelease, std::string& message) const;
};

// Checks all needed packages. Problems are written to standard error, followed by the list of the
// needed packages. Returns false when a package is missing; a version that is too old is only
// reported.
bool checkPackages(int osRelease);

}  // namespace smartcard
