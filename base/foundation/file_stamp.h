// A cheap way to detect that a file has changed: compare its stamp with an earlier stamp.
#pragma once

#include <sys/stat.h>

#include <chrono>
#include <cstdint>
#include <optional>

namespace zorv {

// The identity and the last change of a file. The inode alone would not do: file systems reuse
// inodes, and a file can be written in place.
struct FileStamp {
    ino_t inode = 0;
    off_t size = 0;
    int64_t changedAtNanoseconds = 0;

    friend bool operator==(const FileStamp&, const FileStamp&) = default;
};

// The stamp of the file at `path`, following links; nothing when there is no such file.
inline std::optional<FileStamp> stampOf(const char* path) {
    struct stat status {};
    if (stat(path, &status) != 0) return std::nullopt;
    return FileStamp{status.st_ino, status.st_size,
                     status.st_ctim.tv_sec * 1'000'000'000 + status.st_ctim.tv_nsec};
}

// Returns when the file was last written, counted from 1970, or nothing when it does not exist.
inline std::optional<std::chrono::nanoseconds> modificationTimeOf(const char* path) {
    struct stat status {};
    if (stat(path, &status) != 0) return std::nullopt;
    return std::chrono::seconds(status.st_mtim.tv_sec) +
           std::chrono::nanoseconds(status.st_mtim.tv_nsec);
}

}  // namespace zorv
