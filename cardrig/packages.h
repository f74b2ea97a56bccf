// The packages of the operating system that smart-card logon needs, as `rpm` knows them.
#pragma once

#include <string>

namespace smartcard {

struct PkgInfo {
    enum class Status { fine, versionTooOld, releaseTooOld, missing };

    const char* pkgName;
    // The package is needed from this major release of the operating system on.
    int minOsRelease;
    // The oldest version ("3.11.9") and package release that will do; null when any will.
    const char* minVersion = nullptr;
    const char* minRelease = nullptr;

    // Unless the status is `fine`, `message` gets the line that says what is wrong.
    Status checkStatus(int osRelease, std::string& message) const;
};

// Writes to standard error what is wrong with the packages, followed by the list of all that are
// needed. Returns false when one is missing; a version that is too old is only told.
bool checkPackages(int osRelease);

}  // namespace smartcard
