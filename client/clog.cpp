#include "client/clog.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <new>
#include <stdexcept>

#include "safe/clock.h"
#include "safe/secure_open.h"
#include "safe/text.h"
#include "safe/unix_socket.h"

struct CLogData {
    ~CLogData() {
        if (descriptor >= 0) close(descriptor);
    }

    std::string name;
    // The syslog facility; negative when the logger writes to a file.
    int facility = -1;
    CLogLevel level = CLOG_LEVEL_INFO;
    int descriptor = -1;
    // Whether the system log's socket is a stream.
    bool isStream = false;
    // Records go through the C library's syslog, under the identity that the process has there.
    bool usesOwnIdentity = false;
};

namespace {

constexpr struct {
    const char* name;
    int priority;
} LEVELS[] = {{"TRACE", LOG_DEBUG},     {"DEBUG", LOG_DEBUG}, {"INFO", LOG_INFO},
              {"WARNING", LOG_WARNING}, {"ERROR", LOG_ERR},   {"FATAL", LOG_EMERG}};

const auto& entryOf(CLogLevel level) {
    return LEVELS[level >= CLOG_LEVEL_TRACE && level <= CLOG_LEVEL_FATAL ? level : CLOG_LEVEL_INFO];
}

// Returns the local time as "Jan 05 12:00:00". `dayPadding` fills a day of one digit: '0' in files,
// a blank in the syslog protocol. Month names don't follow the process's locale.
std::string timeText(char dayPadding) {
    constexpr const char* MONTHS[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const time_t now = wallSeconds();
    tm local{};
    localtime_r(&now, &local);
    char text[32];
    snprintf(text, sizeof text, "%s %2d %02d:%02d:%02d", MONTHS[local.tm_mon], local.tm_mday,
             local.tm_hour, local.tm_min, local.tm_sec);
    if (text[4] == ' ') text[4] = dayPadding;
    return text;
}

// Blocks SIGXFSZ in this thread, so that a write beyond the file size limit fails with EFBIG and
// does not kill the process.
class FileLimitGuard final {
public:
    FileLimitGuard() {
        sigemptyset(&m_signal);
        sigaddset(&m_signal, SIGXFSZ);
        pthread_sigmask(SIG_BLOCK, &m_signal, &m_before);
    }
    FileLimitGuard(const FileLimitGuard&) = delete;
    FileLimitGuard& operator=(const FileLimitGuard&) = delete;
    ~FileLimitGuard() {
        const int error = errno;
        const timespec now{};
        if (error == EFBIG) sigtimedwait(&m_signal, nullptr, &now);
        pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
        errno = error;
    }

private:
    sigset_t m_signal;
    sigset_t m_before;
};

CLogStatus writeToFile(int descriptor, std::string_view record) {
    const FileLimitGuard guard;
    while (!record.empty()) {
        const ssize_t written = write(descriptor, record.data(), record.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return CLOG_SYSTEM_ERROR;
        record.remove_prefix(written);
    }
    return CLOG_SUCCESS;
}

void connectToSystemLog(CLogData& log) {
    if (log.descriptor >= 0) close(log.descriptor);
    log.descriptor = connectToSocket(_PATH_LOG, SOCK_DGRAM, Deadline::after({}));
    log.isStream = log.descriptor < 0 && errno == EPROTOTYPE;
    if (log.isStream) log.descriptor = connectToSocket(_PATH_LOG, SOCK_STREAM, Deadline::after({}));
}

bool sendRecord(const CLogData& log, const std::string& record) {
    // On a stream, a NUL byte ends each record.
    const size_t size = record.size() + (log.isStream ? 1 : 0);
    errno = 0;
    return log.descriptor >= 0 && send(log.descriptor, record.c_str(), size,
                                       MSG_NOSIGNAL | MSG_DONTWAIT) == static_cast<ssize_t>(size);
}

CLogStatus sendToSystemLog(CLogData& log, const std::string& record) {
    if (sendRecord(log, record)) return CLOG_SUCCESS;
    if (errno == EAGAIN) return CLOG_SYSTEM_ERROR;
    // The syslog daemon has restarted, or this is the first record.
    connectToSystemLog(log);
    return sendRecord(log, record) ? CLOG_SUCCESS : CLOG_SYSTEM_ERROR;
}

CLogStatus writeRecord(CLogData& log, CLogLevel level, const char* format, va_list arguments) {
    const auto& [levelName, priority] = entryOf(level);
    const std::string text = formatText(format, arguments);
    if (log.usesOwnIdentity) {
        syslog(priority, "%s: %s", levelName, text.c_str());
        return CLOG_SUCCESS;
    }
    const std::string process = log.name + "[" + std::to_string(getpid()) + "]";
    if (log.facility < 0)
        return writeToFile(log.descriptor,
                           timeText('0') + " " + process + " " + levelName + ": " + text + "\n");
    return sendToSystemLog(log, "<" + std::to_string(log.facility | priority) + ">" +
                                    timeText(' ') + " " + process + ": " + levelName + ": " + text);
}

CLogHandle newLog(std::string_view name, CLogStatus& status) {
    try {
        CLogHandle log(new CLogData);
        log->name = name.empty() ? "unknown" : name;
        status = CLOG_SUCCESS;
        return log;
    } catch (const std::exception&) {
        status = CLOG_OUT_OF_MEMORY;
        return nullptr;
    }
}

}  // namespace

const char* CLogErr2Str(int status) {
    switch (status) {
        case CLOG_NOT_ABSOLUTE:
            return "An absolute pathname was not given";
        case CLOG_OUT_OF_MEMORY:
            return "Out of memory";
        case CLOG_SYSTEM_ERROR:
            return "Refer to errno for details";
        default:
            return nullptr;
    }
}

CLogLevel CLogLevelFromName(std::string_view name) {
    if (SafeEqualNoCase(name, "WARN")) return CLOG_LEVEL_WARNING;
    for (int level = CLOG_LEVEL_TRACE; level <= CLOG_LEVEL_ERROR; ++level)
        if (SafeEqualNoCase(name, LEVELS[level].name)) return static_cast<CLogLevel>(level);
    return CLOG_LEVEL_INFO;
}

void CLogClose::operator()(CLogData* log) const { delete log; }

CLogHandle OpenFileLog(std::string_view name, std::string_view path, CLogStatus& status) {
    status = CLOG_NOT_ABSOLUTE;
    if (!path.starts_with('/')) return nullptr;
    CLogHandle log = newLog(name, status);
    if (!log) return nullptr;
    try {
        int ignored;
        log->descriptor =
            SecureOpen(std::string(path).c_str(), O_WRONLY | O_APPEND, 0, ALLOW_ANY, &ignored);
        if (log->descriptor >= 0) return log;
        status = CLOG_SYSTEM_ERROR;
    } catch (const std::exception&) {
        status = CLOG_OUT_OF_MEMORY;
    }
    return nullptr;
}

CLogHandle OpenSysLog(std::string_view name, int facility, CLogStatus& status) {
    CLogHandle log = newLog(name, status);
    if (log) log->facility = facility;
    return log;
}

CLogHandle OpenDefaultSysLog(CLogStatus& status) {
    CLogHandle log = newLog({}, status);
    if (log) log->usesOwnIdentity = true;
    return log;
}

CLogStatus CLogWrite(const CLogHandle& log, CLogLevel level, const char* format, ...) {
    if (!log || level < log->level) return CLOG_SUCCESS;
    va_list arguments;
    va_start(arguments, format);
    CLogStatus status;
    try {
        status = writeRecord(*log, level, format, arguments);
    } catch (const std::exception&) {
        status = CLOG_OUT_OF_MEMORY;
    }
    va_end(arguments);
    return status;
}

CLogLevel CLogSetLevel(const CLogHandle& log, CLogLevel level) {
    if (!log) return CLOG_LEVEL_INFO;
    const CLogLevel before = log->level;
    if (level >= CLOG_LEVEL_TRACE && level <= CLOG_LEVEL_FATAL) log->level = level;
    return before;
}

bool CLogIsLevelEnabled(const CLogHandle& log, CLogLevel level) {
    return log && level <= CLOG_LEVEL_FATAL && level >= log->level;
}

std::string formatText(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    const int length = vsnprintf(nullptr, 0, format, again);
    va_end(again);
    if (length < 0) return format;
    std::string text(length, '\0');
    vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}
