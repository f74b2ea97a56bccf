// The log file that a process writes by itself. Several processes may write to the same one.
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
    // At this size the file is moved aside.
    int64_t maximumSize = int64_t{512} << 20;
    // How many old files are kept; with none the file only grows.
    int maximumCount = 5;
    bool zip = false;
    // So many lines are gathered before they are written. Up to 1, none is held back.
    int flushFrequency = 10;
};

class FileLogging final {
public:
    ~FileLogging() { close(); }

    // Returns 0, or the errno value of the failed open; no file is open then.
    int configure(LogFileSettings settings);
    void close();

    // False when no file is open. What the disk doesn't take is lost.
    bool write(std::string_view line);

    // Writes out what was gathered, and gathers no more.
    void flushForExit();

private:
    // The file that was open stays when this fails.
    int open();
    int openOrClose();
    // What `path` names now; nothing when that is no longer the open file.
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

// Compresses `source` into `target`, which appears when it is complete. Returns 0 or an errno
// value.
int gzipFile(const std::string& source, const std::string& target);

}  // namespace zorv
