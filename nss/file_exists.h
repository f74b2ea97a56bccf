// Tests whether a file exists, with the process's effective ids. `access` would use the real ids,
// which differ in a set-user-id program.
#pragma once

#include <sys/stat.h>

#include <string>

inline bool fileExists(const std::string& path) {
    struct stat ignored;
    return stat(path.c_str(), &ignored) == 0;
}
