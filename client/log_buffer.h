// A client's log records on their way to the daemon, which writes them into the log. They are
// collected until the forwarding starts and are sent one by one from then on. When the daemon can't
// be reached, they and all later ones go to the log that `destination` names.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "client/clog.h"
#include "client/session.h"

struct LogBufferSettings {
    std::string programName;
    // "file /absolute/path" of a file that exists, the name of a syslog facility ("auth",
    // "local0"), or "syslog", which discards the records. When the file can't be opened, errors go
    // to the system log.
    std::string logDestination;
    CLogLevel level = CLOG_LEVEL_INFO;
    // The daemon: its name for messages, its socket, its message table.
    std::string daemonName;
    std::string socketPath;
    MsgDefinitionHandle msgDefs;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    std::chrono::seconds connectTimeout{5};
    std::chrono::seconds commTimeout{300};
    // No wait of this buffer lasts longer, however many records there are.
    Deadline deadline = Deadline::never();
};

struct LogBuffer;
struct LogBufferClose {
    // Sends nothing; records that were never sent go to the log that `destination` names.
    void operator()(LogBuffer* buffer) const;
};
// One thread at a time. A null handle takes records and drops them.
using LogBufferHandle = std::unique_ptr<LogBuffer, LogBufferClose>;

// Null when there is no memory.
LogBufferHandle LogBufferNew(const LogBufferSettings& settings);

bool LogBufferIsLevelEnabled(const LogBufferHandle& buffer, CLogLevel level);

// Recording never fails the caller. `file` and `function` may be null.
void LogBufferWrite2(const LogBufferHandle& buffer, CLogLevel level, const char* file, int line,
                     const char* function, const char* format, ...)
    __attribute__((format(printf, 6, 7)));
void LogBufferWrite(const LogBufferHandle& buffer, CLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Sends what was collected and each later record at once.
void LogBufferStartLogging(const LogBufferHandle& buffer);

// Opens a new session in place of the old one; does nothing when there was none.
SessionStatus LogBufferReconnect(const LogBufferHandle& buffer);
