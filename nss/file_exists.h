// Whether there is a file, asked with the rights that the process has now: `access` would ask with
// those of the user who started a set-user-id program.
#pragma once

#include <sys/stat.h>

#include <string>

inline bool fileExists(const std::string& path) {
    struct stat ignored;
    return stat(path.c_str(), &ignored) == 0;
}
