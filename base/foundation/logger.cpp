#include "base/foundation/logger.h"

#include <syslog.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "base/foundation/circular_buffer.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/log_writer.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

constexpr std::string_view DIAG_PREFIX = "diag.";

struct Level {
    const char* name;
    int severity;
};

// The position is the level's number.
constexpr Level LEVELS[] = {
    {"TRACE", LOG_DEBUG},  {"DEBUG", LOG_DEBUG}, {"DIAG", LOG_DEBUG},  {"INFO", LOG_INFO},
    {"WARN", LOG_WARNING}, {"ERROR", LOG_ERR},   {"FATAL", LOG_EMERG}, {"DISABLED", LOG_EMERG},
};

enum ShowMore : int { SHOW_FILE = 1, SHOW_LINE = 2, SHOW_FUNCTION = 4 };

std::string_view withoutDiag(std::string_view name) {
    if (name.starts_with(DIAG_PREFIX)) name.remove_prefix(DIAG_PREFIX.size());
    return name;
}

// One line of the log. What does not fit is dropped.
class LogLine final {
public:
    void append(std::string_view text) {
        const size_t length = std::min(text.size(), room());
        memcpy(m_text + m_length, text.data(), length);
        m_length += length;
        m_text[m_length] = 0;
    }

    void format(const char* format, va_list arguments) {
        const int length = vsnprintf(m_text + m_length, room() + 1, format, arguments);
        if (length > 0) m_length += std::min<size_t>(length, room());
    }

    void appendLevel(int level) {
        std::string_view name =
            level >= 0 && level < int(std::size(LEVELS)) ? LEVELS[level].name : "";
        name = name.substr(0, 5);
        append(name);
        append(std::string_view("      ").substr(name.size()));
    }

    // Lines of the client side carry no category.
    void appendCategory(std::string_view name) {
        if (name == "client" || name.starts_with("client.")) return;
        append(name);
        append(" ");
    }

    void appendPosition(int showMore, const char* file, int line, const char* function) {
        const bool showFile = (showMore & SHOW_FILE) && file && *file;
        const bool showFunction = (showMore & SHOW_FUNCTION) && function;
        if (!showFile && !(showFunction && *function)) return;
        append("\"");
        if (showFile) {
            const char* slash = strrchr(file, '/');
            append(slash ? slash + 1 : file);
            if ((showMore & SHOW_LINE) && line > 0) append(":" + std::to_string(line));
        }
        if (showFunction) {
            if (showFile) append(":");
            append(function);
            if (*function) append("()");
        }
        append("\" ");
    }

    const char* text() const { return m_text; }

private:
    size_t room() const { return sizeof m_text - 1 - m_length; }

    char m_text[1024] = "";
    size_t m_length = 0;
};

// A plain pointer, so that it can still be read while the thread's other thread-local objects are
// being destroyed.
thread_local char* threadTag = nullptr;
struct ThreadTagRelease {
    void arm() {}
    ~ThreadTagRelease() {
        free(threadTag);
        threadTag = nullptr;
    }
};
thread_local ThreadTagRelease threadTagRelease;

void recordException(const ExceptionRecord& record) {
    static LogCategory util("util.except");
    static LogCategory base("base.except");
    const int name =
        static_cast<int>(std::min(record.className.find("Exception"), record.className.size()));
    if (record.category == std::string_view("util.except")) {
        LOG(util, DEBUG, "(%.*s) : %s (reference %s:%u rc: %d)", name, record.className.data(),
            record.message, record.where.file_name(), record.where.line(), record.rc);
        return;
    }
    LOG(base, DEBUG, "Module=%.*s : %s (reference %s:%u rc: %d)", name, record.className.data(),
        record.message, record.where.file_name(), record.where.line(), record.rc);
    LOG(base, DEBUG, "Module=%.*s : %s (rc: %d)", name, record.className.data(), record.message,
        record.rc);
}

[[maybe_unused]] const bool recorderSet = (setExceptionRecorder(recordException), true);

}  // namespace

class LoggerRegistry final {
public:
    static LoggerRegistry& instance() {
        static LoggerRegistry& registry = *new LoggerRegistry;
        return registry;
    }

    Logger& get(std::string_view name) {
        const std::lock_guard hold(m_mutex);
        return find(name);
    }

    void configure(const std::map<std::string, LoggerSettings>& settings) {
        const std::lock_guard hold(m_mutex);
        for (const auto& [name, logger] : m_loggers)
            if (logger != m_root) logger->m_own = {};
        for (const auto& [name, wanted] : settings) {
            Logger& logger = find(name);
            if (&logger == m_root)
                setRoot(wanted);
            else
                logger.m_own = wanted;
        }
        inheritAll();
    }

    void setRingLevel(int level) {
        const std::lock_guard hold(m_mutex);
        m_root->m_own.ringLevel = level;
        inheritAll();
    }

    void enableRing() {
        const std::lock_guard hold(m_mutex);
        m_ringEnabled = true;
        inheritAll();
    }

    void shutDown() {
        const std::lock_guard hold(m_mutex);
        m_shutDown = true;
        inheritAll();
    }

private:
    LoggerRegistry() {
        m_root = new Logger("", nullptr);
        m_root->m_own = {Logger::INFO, Logger::INFO, LOG_AUTH, 0};
        m_loggers.emplace("", m_root);
        inherit(*m_root);
    }

    Logger& find(std::string_view name) {
        if (const auto found = m_loggers.find(name); found != m_loggers.end())
            return *found->second;
        const size_t dot = name.rfind('.');
        Logger& parent = find(dot == name.npos ? "" : name.substr(0, dot));
        Logger* logger = new Logger(std::string(name), &parent);
        m_loggers.emplace(name, logger);
        inherit(*logger);
        return *logger;
    }

    void setRoot(const LoggerSettings& wanted) {
        for (const auto field : {&LoggerSettings::level, &LoggerSettings::ringLevel,
                                 &LoggerSettings::facility, &LoggerSettings::showMore})
            if (wanted.*field != -1) m_root->m_own.*field = wanted.*field;
    }

    void inherit(Logger& logger) {
        logger.inherit(m_ringEnabled);
        if (m_shutDown) logger.m_threshold.store(INT_MAX, std::memory_order_relaxed);
    }

    // A parent's name sorts before its children's.
    void inheritAll() {
        for (const auto& [name, logger] : m_loggers) inherit(*logger);
    }

    std::mutex m_mutex;
    std::map<std::string, Logger*, std::less<>> m_loggers;
    Logger* m_root;
    bool m_ringEnabled = false;
    bool m_shutDown = false;
};

Logger::Logger(std::string name, Logger* parent)
    : m_name(std::move(name)), m_displayName(withoutDiag(m_name)), m_parent(parent) {}

void Logger::inherit(bool ringEnabled) {
    const auto settle = [this](std::atomic<int> Logger::*effective, int own) {
        (this->*effective).store(own != -1 ? own : (m_parent->*effective).load());
    };
    settle(&Logger::m_level, m_own.level);
    settle(&Logger::m_ringLevel, m_own.ringLevel);
    settle(&Logger::m_facility, m_own.facility);
    settle(&Logger::m_showMore, m_own.showMore);
    m_threshold = ringEnabled ? std::min<int>(m_level, m_ringLevel) : m_level.load();
}

Logger& Logger::GetLogger(std::string_view name) { return LoggerRegistry::instance().get(name); }

void Logger::configure(const std::map<std::string, LoggerSettings>& settings) {
    LoggerRegistry::instance().configure(settings);
}

void Logger::setRingLevel(int level) { LoggerRegistry::instance().setRingLevel(level); }

void Logger::enableRing() { LoggerRegistry::instance().enableRing(); }

std::string Logger::setThreadTag(const char* tag) {
    threadTagRelease.arm();
    std::string before = threadTag ? threadTag : "";
    free(threadTag);
    threadTag = tag ? strdup(tag) : nullptr;
    return before;
}

void Logger::write(LogLevel level, std::string_view category, const int* error, const char* file,
                   int line, const char* function, const char* format, va_list arguments) {
    const int savedErrno = errno;
    configureLog();
    errno = savedErrno;  // for "%m"
    LogLine text;
    text.appendLevel(level);
    if (threadTag) {
        text.append("<");
        text.append(threadTag);
        text.append("> ");
    }
    text.appendCategory(category);
    text.appendPosition(m_showMore, file, line, function);
    text.format(format, arguments);
    if (error) {
        char buffer[256];
        text.append(": ");
        text.append(strerror_r(*error, buffer, sizeof buffer));
    }
    if (level >= m_ringLevel) getCircularBuffer().append(text.text());
    if (level >= m_level) WriteMessage(m_facility | LEVELS[level].severity, text.text());
    errno = savedErrno;
}

void Logger::log(LogLevel level, const char* file, int line, const char* function,
                 const char* format, ...) {
    if (!isLevelEnabled(level)) return;
    va_list arguments;
    va_start(arguments, format);
    write(level, m_displayName, nullptr, file, line, function, format, arguments);
    va_end(arguments);
}

void Logger::logErrno(LogLevel level, int error, const char* file, int line, const char* function,
                      const char* format, ...) {
    if (!isLevelEnabled(level)) return;
    va_list arguments;
    va_start(arguments, format);
    write(level, m_name, &error, file, line, function, format, arguments);
    va_end(arguments);
}

void Logger::hexData(LogLevel level, const char* caption, const void* data, size_t size) {
    if (!isLevelEnabled(level)) return;
    log(level, __FILE__, __LINE__, __func__, "%s", caption);
    const std::string_view bytes(static_cast<const char*>(data), size);
    for (size_t start = 0; start < size; start += HEX_DUMP_COLUMNS)
        log(level, __FILE__, __LINE__, __func__, "%s", hexDumpLine(bytes.substr(start)).c_str());
}

Logger& getDiagLogger(const Logger& logger) { return getLogger(withoutDiag(logger.name()), true); }

int levelFromName(std::string_view name) {
    if (name.empty()) return Logger::INFO;
    for (int level = Logger::TRACE; level <= Logger::DISABLED; ++level)
        if (equalNoCase(name, LEVELS[level].name)) return level;
    return -1;
}

void shutdownLogging() {
    LoggerRegistry::instance().shutDown();
    closeLog();
}

Logger& LogCategory::find() {
    Logger& found = Logger::GetLogger(m_name);
    m_logger.store(&found, std::memory_order_release);
    return found;
}

}  // namespace zorv
