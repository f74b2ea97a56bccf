// Named loggers. Every source file takes a category and writes through LOG:
//
//   static LogCategory logger("util.settings");
//   LOG(logger, WARN, "%s is not readable", path.c_str());
//
// Categories form a tree through their dots; what one leaves unset it takes from its parent.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>

namespace zorv {

// Below its level a call costs a relaxed read and a branch, and formats nothing.
#define LOG(category, severity, ...)                                                        \
    do {                                                                                    \
        if ((category).isLevelEnabled(::zorv::Logger::severity))                            \
            (category).logger().log(::zorv::Logger::severity, __FILE__, __LINE__, __func__, \
                                    __VA_ARGS__);                                           \
    } while (false)

// The same with ": " and the system's text for the errno value after the message.
#define LOG_ERRNO(category, severity, error, ...)                                               \
    do {                                                                                        \
        if ((category).isLevelEnabled(::zorv::Logger::severity))                                \
            (category).logger().logErrno(::zorv::Logger::severity, (error), __FILE__, __LINE__, \
                                         __func__, __VA_ARGS__);                                \
    } while (false)

// For the lines that support asks for: DIAG in the category's own "diag." logger, when the category
// has that level too.
#define LOG_DIAG(category, ...)                                                 \
    do {                                                                        \
        if ((category).isLevelEnabled(::zorv::Logger::DIAG))                    \
            LOG(::zorv::getDiagLogger((category).logger()), DIAG, __VA_ARGS__); \
    } while (false)

// What can be set for a category; -1 takes over the parent's.
struct LoggerSettings {
    int level = -1;
    int ringLevel = -1;
    int facility = -1;
    // Source file (1), line (2) and function (4) in every line.
    int showMore = -1;
};

class Logger final {
public:
    enum LogLevel : int { TRACE, DEBUG, DIAG, INFO, WARN, ERROR, FATAL, DISABLED };

    // The logger of that name, made with its ancestors on first use; the empty name is the root.
    // Loggers live until the process ends.
    static Logger& GetLogger(std::string_view name);
    static Logger& GetThreadPrivateLogger(std::string_view name) { return GetLogger(name); }

    // Sets the categories named in `settings` (the empty name is the root) and lets all others
    // inherit. What the root's settings leave open stays as it is.
    static void configure(const std::map<std::string, LoggerSettings>& settings);

    // The lowest level that reaches the memory ring, where a category doesn't set its own.
    static void setRingLevel(int level);
    // From now on the ring's levels count too.
    static void enableRing();

    // A short text in every line that this thread writes. Returns the one before.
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
    // The caption, then the bytes, sixteen a line. Never for secrets.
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

    // What was set for this logger itself; guarded by the registry.
    LoggerSettings m_own;

    // What holds for it, inheritance included. The threshold is the lower one of the two levels.
    std::atomic<int> m_threshold{INFO};
    std::atomic<int> m_level{INFO};
    std::atomic<int> m_ringLevel{INFO};
    std::atomic<int> m_facility{0};
    std::atomic<int> m_showMore{0};
};

inline Logger& getLogger(std::string_view name, bool diag = false) {
    return Logger::GetLogger(diag ? "diag." + std::string(name) : std::string(name));
}
// The logger "diag." + name of the given one.
Logger& getDiagLogger(const Logger& logger);

// TRACE to DISABLED in any case, INFO for the empty name, -1 for any other.
int levelFromName(std::string_view name);

// From here on nothing is logged; calls stay safe.
void shutdownLogging();

// A logger by name that can stand at namespace scope: it is looked up when first used.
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
