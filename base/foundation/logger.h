// Named loggers. Every source file declares a category and writes through LOG:
//
//   static LogCategory logger("util.settings");
//   LOG(logger, WARN, "%s is not readable", path.c_str());
//
// Categories form a tree: "util" is the parent of "util.settings". A category inherits from its
// parent every setting that it leaves unset.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>

namespace zorv {

// Logs a printf-style message. When `severity` is not enabled, the arguments are not evaluated, and
// the call costs only an atomic read and a branch.
#define LOG(category, severity, ...)                                                        \
    do {                                                                                    \
        if ((category).isLevelEnabled(::zorv::Logger::severity))                            \
            (category).logger().log(::zorv::Logger::severity, __FILE__, __LINE__, __func__, \
                                    __VA_ARGS__);                                           \
    } while (false)

// Like LOG, and appends ": " and the system's text for the errno value `error`.
#define LOG_ERRNO(category, severity, error, ...)                                               \
    do {                                                                                        \
        if ((category).isLevelEnabled(::zorv::Logger::severity))                                \
            (category).logger().logErrno(::zorv::Logger::severity, (error), __FILE__, __LINE__, \
                                         __func__, __VA_ARGS__);                                \
    } while (false)

// Logs a diagnostic line for support staff at level DIAG, through the logger "diag." + the
// category's name. Both that logger and the category must have DIAG enabled.
#define LOG_DIAG(category, ...)                                                 \
    do {                                                                        \
        if ((category).isLevelEnabled(::zorv::Logger::DIAG))                    \
            LOG(::zorv::getDiagLogger((category).logger()), DIAG, __VA_ARGS__); \
    } while (false)

// The settings of one category. A field of -1 is inherited from the parent.
struct LoggerSettings {
    // The lowest levels that reach the log and the memory ring.
    int level = -1;
    int ringLevel = -1;
    // The syslog facility.
    int facility = -1;
    // What each line shows in addition, as a sum of: source file (1), line number (2), function
    // (4).
    int showMore = -1;
};

class Logger final {
public:
    enum LogLevel : int { TRACE, DEBUG, DIAG, INFO, WARN, ERROR, FATAL, DISABLED };

    // The logger called `name`, created with its ancestors on first use. The empty name is the root
    // logger. Loggers live until the process ends.
    static Logger& GetLogger(std::string_view name);
    static Logger& GetThreadPrivateLogger(std::string_view name) { return GetLogger(name); }

    // Gives the categories named in `settings` their settings, and makes all other categories
    // inherit. The empty name is the root; a field of the root that is -1 keeps its value.
    static void configure(const std::map<std::string, LoggerSettings>& settings);

    // Sets the lowest level that reaches the memory ring, for all categories without a ring level
    // of their own.
    static void setRingLevel(int level);
    // Makes `isLevelEnabled` also true for the levels that only the memory ring takes.
    static void enableRing();

    // Sets a short tag that appears in every line that the calling thread logs; null clears it.
    // Returns the previous tag.
    static std::string setThreadTag(const char* tag);

    const std::string& name() const { return m_name; }
    Logger& logger() { return *this; }

    bool isLevelEnabled(LogLevel level) const {
        const int threshold = m_threshold.load(std::memory_order_relaxed);
        return level >= threshold;
    }

    void log(LogLevel level, const char* file, int line, const char* function, const char* format,
             ...) __attribute__((format(printf, 6, 7)));
    void logErrno(LogLevel level, int error, const char* file, int line, const char* function,
                  const char* format, ...) __attribute__((format(printf, 7, 8)));
    // Logs the caption and then a hex dump of the data, sixteen bytes per line. Never pass secrets.
    void hexData(LogLevel level, const char* caption, const void* data, size_t size);

private:
    friend class LoggerRegistry;

    Logger(std::string name, Logger* parent);
    void inherit(bool ringEnabled);
    void write(LogLevel level, std::string_view category, const int* error, const char* file,
               int line, const char* function, const char* format, va_list arguments);

    const std::string m_name;
    const std::string m_displayName;
    Logger* const m_parent;

    // The settings of this logger itself. The registry's mutex guards them.
    LoggerSettings m_own;

    // The effective settings, after inheritance. The threshold is the lower of the log's level and,
    // once the ring is enabled, the ring's level.
    std::atomic<int> m_threshold{INFO};
    std::atomic<int> m_level{INFO};
    std::atomic<int> m_ringLevel{INFO};
    std::atomic<int> m_facility{0};
    std::atomic<int> m_showMore{0};
};

inline Logger& getLogger(std::string_view name, bool diag = false) {
    return Logger::GetLogger(diag ? "diag." + std::string(name) : std::string(name));
}
// The logger whose name is "diag." + the name of `logger`.
Logger& getDiagLogger(const Logger& logger);

// The level for a name from "TRACE" to "DISABLED", in any case. The empty name gives INFO, and any
// other name -1.
int levelFromName(std::string_view name);

// Ends logging for good. Later log calls are safe and write nothing.
void shutdownLogging();

// A handle to a logger that is safe to declare at namespace scope: it looks the logger up on first
// use.
class LogCategory final {
public:
    constexpr explicit LogCategory(const char* name) : m_name(name) {}

    bool isLevelEnabled(Logger::LogLevel level) { return logger().isLevelEnabled(level); }

    Logger& logger() {
        Logger* found = m_logger.load(std::memory_order_acquire);
        return found ? *found : find();
    }

private:
    Logger& find();

    const char* m_name;
    std::atomic<Logger*> m_logger{nullptr};
};

}  // namespace zorv
