// The small log of programs that stand outside the base library: records go to a file, to the
// system log, or nowhere when there is no handle. It leaves the process's own syslog identity
// alone.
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

// For messages; null for a status without a text.
const char* CLogErr2Str(int status);

// The level of a name as configurations hold it ("DEBUG", "warn", in any case); INFO for others.
CLogLevel CLogLevelFromName(std::string_view name);

struct CLogData;
struct CLogClose {
    void operator()(CLogData* log) const;
};
// One thread at a time.
using CLogHandle = std::unique_ptr<CLogData, CLogClose>;

// Appends to a file that exists already. Null, with the status, on failure.
CLogHandle OpenFileLog(std::string_view name, std::string_view path, CLogStatus& status);
// `facility` is one of LOG_AUTH and its like.
CLogHandle OpenSysLog(std::string_view name, int facility, CLogStatus& status);
// The system log under the name and facility that the process has chosen with `openlog`. Writing to
// it waits as `syslog` does.
CLogHandle OpenDefaultSysLog(CLogStatus& status);

// Does nothing for a null handle or a level below the handle's. A system log that is not there or
// doesn't keep up never holds up the caller; the record is lost then.
CLogStatus CLogWrite(const CLogHandle& log, CLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// INFO until it is set. Returns the level before.
CLogLevel CLogSetLevel(const CLogHandle& log, CLogLevel level);
bool CLogIsLevelEnabled(const CLogHandle& log, CLogLevel level);

// Printf-style text of any length; what there is memory for.
std::string formatText(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));
