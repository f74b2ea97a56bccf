// A small logger for programs that don't link the base library. It writes to a file or to the
// system log; a null handle discards all records. It never calls `openlog`, so the syslog identity
// of the process stays as it is.
#pragma once

#include <cstdarg>
#include <memory>
#include <string>
#include <string_view>

enum CLogLevel : int {
    CLOG_LEVEL_TRACE = 0,
    CLOG_LEVEL_DEBUG = 1,
    CLOG_LEVEL_INFO = 2,
    CLOG_LEVEL_WARNING = 3,
    CLOG_LEVEL_ERROR = 4,
    CLOG_LEVEL_FATAL = 5,
};

enum CLogStatus : int {
    CLOG_SUCCESS = 0,
    CLOG_NOT_ABSOLUTE = 100,
    CLOG_OUT_OF_MEMORY = 101,
    CLOG_SYSTEM_ERROR = 102,  // errno tells more
};

// Returns the text of a CLogStatus, or null for a status that has none.
const char* CLogErr2Str(int status);

// Converts a level name from a configuration ("DEBUG", "warn"; case is ignored) to its level. An
// unknown name gives INFO.
CLogLevel CLogLevelFromName(std::string_view name);

struct CLogData;
struct CLogClose {
    void operator()(CLogData* log) const;
};
// A logger. Only one thread may use it at a time.
using CLogHandle = std::unique_ptr<CLogData, CLogClose>;

// Opens a logger that appends to the existing file `path`; the file is never created. `name` is the
// program name in each record. Returns null and sets `status` on failure.
CLogHandle OpenFileLog(std::string_view name, std::string_view path, CLogStatus& status);
// Opens a logger that writes to the system log as `name`. `facility` is LOG_AUTH or another
// facility of <syslog.h>.
CLogHandle OpenSysLog(std::string_view name, int facility, CLogStatus& status);
// Opens a logger that calls `syslog`, and so uses the name and facility that the process has given
// to `openlog`. Unlike the other loggers, it may block.
CLogHandle OpenDefaultSysLog(CLogStatus& status);

// Writes one record, unless `log` is null or `level` is below the logger's level. When the syslog
// daemon is absent or busy, the record is dropped and the caller does not wait.
CLogStatus CLogWrite(const CLogHandle& log, CLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Sets the lowest level that is written (INFO at first) and returns the previous level.
CLogLevel CLogSetLevel(const CLogHandle& log, CLogLevel level);
bool CLogIsLevelEnabled(const CLogHandle& log, CLogLevel level);

// Formats like `vsprintf`, into a string of any length. Throws std::bad_alloc.
std::string formatText(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));
