// The log file, with its rotation. Several processes may write to the same file.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <ctime>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "safe/descriptor.h"

namespace zorv {

struct LogFileSettings {
    std::string path;
    // The file is rotated when it reaches this size, in bytes.
    int64_t maximumSize = int64_t{512} << 20;
    // How many rotated files are kept. With 0 the file is never rotated.
    int maximumCount = 5;
    // Whether rotated files are compressed with gzip.
    bool zip = false;
    // How many lines are buffered before they are written. With 0 or 1 every line is written at
    // once.
    int flushFrequency = 10;
};

class FileLogging final {
public:
    ~FileLogging() { close(); }

    // Opens the file that `settings` names. Returns 0, or the errno value of the failed open; no
    // file is open then.
    int configure(LogFileSettings settings);
    void close();

    // Adds the prefix to `line` and writes it. Returns false when no file is open. A write error,
    // such as a full disk, loses the line and is not reported.
    bool write(std::string_view line);

    // Writes the buffered lines, and turns buffering off for the lines that follow.
    void flushForExit();

private:
    // Opens the configured path. When that fails, the file that was open before stays open.
    int open();
    int openOrClose();
    // The status of the file at the configured path; nothing when that is no longer the open file.
    std::optional<struct stat> named() const;
    void flush();
    bool rotate(Descriptor& lock);
    void moveOldFiles() const;

    std::mutex m_mutex;
    LogFileSettings m_settings;
    Descriptor m_file;
    struct stat m_opened {};
    int m_lines = 0;
    std::string m_buffer;
    std::string m_prefix;
    time_t m_prefixTime = -1;
};

// Compresses `source` into `target`, which appears only when it is complete. Returns 0 or an errno
// value.
int gzipFile(const std::string& source, const std::string& target);

}  // namespace zorv
