#include "client/log_buffer.h"

#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <new>
#include <stdexcept>

struct LogBuffer {
    LogBufferSettings settings;
    // Records that are not sent yet.
    MsgHandle pending{};
    SessionClientHandle session{};
    bool isStarted = false;
    // True once the daemon could not be reached. Records then go to `emergencyLog`, or are dropped
    // when that is null.
    bool isDiverted = false;
    CLogHandle emergencyLog{};
};

namespace {

// The longest record text that the daemon accepts.
constexpr size_t MAX_TEXT = 1023;

struct Facility {
    std::string_view name;
    int number;
};
constexpr Facility FACILITIES[] = {
    {"auth", LOG_AUTH},     {"authpriv", LOG_AUTHPRIV}, {"cron", LOG_CRON},
    {"daemon", LOG_DAEMON}, {"ftp", LOG_FTP},           {"kern", LOG_KERN},
    {"lpr", LOG_LPR},       {"mail", LOG_MAIL},         {"news", LOG_NEWS},
    {"security", LOG_AUTH}, {"user", LOG_USER},         {"uucp", LOG_UUCP},
    {"local0", LOG_LOCAL0}, {"local1", LOG_LOCAL1},     {"local2", LOG_LOCAL2},
    {"local3", LOG_LOCAL3}, {"local4", LOG_LOCAL4},     {"local5", LOG_LOCAL5},
    {"local6", LOG_LOCAL6}, {"local7", LOG_LOCAL7},
};

struct Record {
    uint32_t time = 0;
    std::string_view program;
    int32_t process = 0;
    int32_t level = 0;
    std::string_view file;
    int32_t line = 0;
    std::string_view function;
    std::string_view text;
};

void append(const MsgHandle& message, const Record& record) {
    MsgWriteUInt32(message, record.time);
    MsgWriteString(message, record.program);
    MsgWriteInt32(message, record.process);
    MsgWriteInt32(message, record.level);
    MsgWriteString(message, record.file);
    MsgWriteInt32(message, record.line);
    MsgWriteString(message, record.function);
    MsgWriteString(message, record.text);
}

bool read(const MsgHandle& message, Record& record) {
    return MsgReadUInt32(message, record.time) == MSG_SUCCESS &&
           MsgReadString(message, record.program) == MSG_SUCCESS &&
           MsgReadInt32(message, record.process) == MSG_SUCCESS &&
           MsgReadInt32(message, record.level) == MSG_SUCCESS &&
           MsgReadString(message, record.file) == MSG_SUCCESS &&
           MsgReadInt32(message, record.line) == MSG_SUCCESS &&
           MsgReadString(message, record.function) == MSG_SUCCESS &&
           MsgReadString(message, record.text) == MSG_SUCCESS;
}

// Opens the system log in place of a log file that can't be opened, so that errors are not lost.
// Most hosts don't have that file, and most users can't write it.
CLogHandle openLogForErrors(const LogBufferSettings& settings) {
    CLogStatus status;
    CLogHandle log = OpenSysLog(settings.programName, LOG_AUTH, status);
    CLogSetLevel(log, std::max(settings.level, CLOG_LEVEL_ERROR));
    return log;
}

CLogHandle openEmergencyLog(const LogBufferSettings& settings) {
    const std::string_view destination = settings.logDestination;
    CLogStatus status;
    CLogHandle log;
    if (destination.starts_with("file ")) {
        log = OpenFileLog(settings.programName, destination.substr(5), status);
        if (!log) return openLogForErrors(settings);
    }
    const auto facility = std::ranges::find(FACILITIES, destination, &Facility::name);
    if (facility != std::end(FACILITIES))
        log = OpenSysLog(settings.programName, facility->number, status);
    CLogSetLevel(log, settings.level);
    return log;
}

// Sends all later records to the emergency log, and writes the pending records there now.
void divert(LogBuffer& buffer) {
    if (!buffer.isDiverted) buffer.emergencyLog = openEmergencyLog(buffer.settings);
    buffer.isDiverted = true;
    // This fails harmlessly when `sendPending` has already completed the message.
    MsgComplete(buffer.pending);
    for (Record record; read(buffer.pending, record);)
        if (record.text.data())
            CLogWrite(buffer.emergencyLog, static_cast<CLogLevel>(record.level), "%.*s",
                      static_cast<int>(record.text.size()), record.text.data());
    buffer.pending.reset();
}

SessionClientHandle connect(const LogBufferSettings& settings, SessionStatus& status) {
    return SessionConnect(settings.socketPath, settings.msgDefs,
                          withinTimeout(settings.deadline, settings.connectTimeout),
                          settings.signSetting, status);
}

void sendPending(LogBuffer& buffer) {
    const LogBufferSettings& settings = buffer.settings;
    SessionStatus status = SESSION_SUCCESS;
    if (!buffer.session) buffer.session = connect(settings, status);
    if (!buffer.session) {
        divert(buffer);
        CLogWrite(buffer.emergencyLog, CLOG_LEVEL_DEBUG,
                  "Failed to open logging connection to %s through '%s': %s",
                  settings.daemonName.c_str(), settings.socketPath.c_str(), SessionErr2Str(status));
        return;
    }
    append(buffer.pending, {});
    MsgComplete(buffer.pending);
    SessionSend(buffer.session, buffer.pending,
                withinTimeout(settings.deadline, settings.commTimeout), status);
    if (status != SESSION_SUCCESS) {
        buffer.session.reset();
        divert(buffer);
        CLogWrite(buffer.emergencyLog, CLOG_LEVEL_WARNING, "Failed to send log message: %s",
                  SessionErr2Str(status));
    }
    buffer.pending.reset();
}

void writeRecord(LogBuffer& buffer, CLogLevel level, const char* file, int line,
                 const char* function, const char* format, va_list arguments) {
    const std::string text = formatText(format, arguments);
    if (buffer.isDiverted) {
        CLogWrite(buffer.emergencyLog, level, "%s", text.c_str());
        return;
    }
    MsgStatus status = MSG_SUCCESS;
    if (!buffer.pending)
        buffer.pending = MsgNew(quorad::ControlLog2, buffer.settings.msgDefs, status);
    const auto orNull = [](const char* name) {
        return name ? std::string_view(name) : std::string_view();
    };
    append(buffer.pending,
           {static_cast<uint32_t>(wallSeconds()), buffer.settings.programName, getpid(), level,
            orNull(file), line, orNull(function), std::string_view(text).substr(0, MAX_TEXT)});
    if (buffer.isStarted) sendPending(buffer);
}

void guardedWrite(const LogBufferHandle& buffer, CLogLevel level, const char* file, int line,
                  const char* function, const char* format, va_list arguments) {
    if (!LogBufferIsLevelEnabled(buffer, level)) return;
    try {
        writeRecord(*buffer, level, file, line, function, format, arguments);
    } catch (const std::exception&) {
        // Out of memory: the record is lost, and the caller goes on.
    }
}

}  // namespace

void LogBufferClose::operator()(LogBuffer* buffer) const {
    if (buffer->pending) divert(*buffer);
    delete buffer;
}

LogBufferHandle LogBufferNew(const LogBufferSettings& settings) {
    try {
        return LogBufferHandle(new LogBuffer{settings});
    } catch (const std::exception&) {
        return nullptr;
    }
}

bool LogBufferIsLevelEnabled(const LogBufferHandle& buffer, CLogLevel level) {
    return buffer && level >= buffer->settings.level;
}

void LogBufferWrite2(const LogBufferHandle& buffer, CLogLevel level, const char* file, int line,
                     const char* function, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    guardedWrite(buffer, level, file, line, function, format, arguments);
    va_end(arguments);
}

void LogBufferWrite(const LogBufferHandle& buffer, CLogLevel level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    guardedWrite(buffer, level, nullptr, 0, nullptr, format, arguments);
    va_end(arguments);
}

void LogBufferStartLogging(const LogBufferHandle& buffer) {
    if (!buffer) return;
    buffer->isStarted = true;
    if (buffer->pending) sendPending(*buffer);
}

SessionStatus LogBufferReconnect(const LogBufferHandle& buffer) {
    SessionStatus status = SESSION_SUCCESS;
    if (!buffer || !buffer->session) return status;
    buffer->session.reset();
    buffer->session = connect(buffer->settings, status);
    return status;
}
