// Forwards a client's log records to a daemon, which writes them into its own log. Records are
// collected until LogBufferStartLogging is called, and are sent one by one from then on. Once the
// daemon could not be reached, all unsent and later records go to `logDestination`.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "client/clog.h"
#include "client/session.h"

struct LogBufferSettings {
    std::string programName;
    // Where records go without the daemon: "file /absolute/path" of an existing file, the name of a
    // syslog facility ("auth", "local0"), or "syslog", which despite its name discards them. When
    // the file can't be opened, records of level ERROR and above go to the system log.
    std::string logDestination;
    CLogLevel level = CLOG_LEVEL_INFO;
    // The daemon's name as log messages show it, the path of its socket, and its message table.
    std::string daemonName;
    std::string socketPath;
    MsgDefinitionHandle msgDefs;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    std::chrono::seconds connectTimeout{5};
    std::chrono::seconds commTimeout{300};
    // No wait for the daemon lasts beyond this deadline, however many records are sent.
    Deadline deadline = Deadline::never();
};

struct LogBuffer;
struct LogBufferClose {
    // Writes the unsent records to `logDestination`. It does not contact the daemon.
    void operator()(LogBuffer* buffer) const;
};
// A log buffer. Only one thread may use it at a time. A null handle discards all records.
using LogBufferHandle = std::unique_ptr<LogBuffer, LogBufferClose>;

// Creates a log buffer, without connecting yet. Returns null when memory runs out.
LogBufferHandle LogBufferNew(const LogBufferSettings& settings);

bool LogBufferIsLevelEnabled(const LogBufferHandle& buffer, CLogLevel level);

// Logs one record, unless `level` is below the buffer's level. Failures are not reported to the
// caller. `file`, `line` and `function` name the source of the record; the two names may be null.
void LogBufferWrite2(const LogBufferHandle& buffer, CLogLevel level, const char* file, int line,
                     const char* function, const char* format, ...)
    __attribute__((format(printf, 6, 7)));
void LogBufferWrite(const LogBufferHandle& buffer, CLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Sends the records collected so far, and from now on each record as it is written.
void LogBufferStartLogging(const LogBufferHandle& buffer);

// Replaces the buffer's session with a new connection. Does nothing when it has no session.
SessionStatus LogBufferReconnect(const LogBufferHandle& buffer);
