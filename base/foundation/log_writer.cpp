/*
 * Carries finished log lines to the log file, or to the system log while no file is open.
 * `WriteMessage` posts a line to the open queue, which a background thread empties; without an
 * open queue the calling thread writes the line. `startThread` and `stopThread` open and close
 * that queue, and `reconfigureDestination` chooses the destination for both ways.
 */
#include "base/foundation/log_writer.h"

#include <syslog.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <stdexcept>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/process.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/thread.h"

namespace zorv {

static LogCategory logCategory("log");

namespace {

constexpr int DEFAULT_QUEUE_SIZE = 256;

std::atomic<bool> destinationChosen{false};

FileLogging& logFile() {
    // Never destroyed, because other threads and exit handlers may still log at the end of the
    // process.
    static FileLogging& file = *new FileLogging;
    return file;
}

struct Writer {
    // Held while the writer starts or stops, including the log calls that this makes.
    std::mutex startStop;
    // Guarded by `startStop`, like `thread`. The open queue has a mutex of its own, so a log call
    // made under `startStop` can read it without a deadlock.
    std::shared_ptr<RunQueue> queue;
    std::unique_ptr<Thread> thread;

    std::shared_ptr<RunQueue> openQueue() {
        const std::lock_guard hold(m_mutex);
        return m_open;
    }
    void setOpenQueue(std::shared_ptr<RunQueue> next) {
        const std::lock_guard hold(m_mutex);
        // The old queue leaves through `next`, whose reference is dropped only after the mutex is
        // released.
        m_open.swap(next);
    }

private:
    std::mutex m_mutex;
    // The queue that takes new lines. While it is null, each thread writes its lines itself.
    std::shared_ptr<RunQueue> m_open;
};

Writer& writer() {
    static Writer& state = *new Writer;
    return state;
}

void writeLine(int priority, const char* line) {
    if (!logFile().write(line)) syslog(priority, "%s", line);
}

class QueuedMessage final : public QueueAble {
public:
    QueuedMessage(int priority, const char* line) : m_priority(priority), m_line(line) {}
    void run() override { writeLine(m_priority, m_line.c_str()); }

private:
    const int m_priority;
    const std::string m_line;
};

void logWriterThreadMain(RunQueue& queue) {
    try {
        Thread::changePriority(5);
        queue.run();
    } catch (const QueueInterrupted&) {
        return;
    } catch (const std::exception& e) {
        syslog(LOG_WARNING, "Unexpected runqueue exception %s", e.what());
    }
    // Reached when the queue ended in another way than by an interruption. This thread no longer
    // empties it, so the others go back to writing their own lines.
    writer().setOpenQueue(nullptr);
}

void postLine(RunQueue& queue, int priority, const char* line) {
    static thread_local bool reporting = false;
    try {
        queue.post(std::make_shared<QueuedMessage>(priority, line));
    } catch (const std::out_of_range& full) {
        // Other threads may have taken the place that was made for the report.
        if (reporting) return;
        // Gives up a queued line to make room for the report. The report can come back to this
        // function on the same thread, where `reporting` stops it from causing another one.
        queue.removeLast();
        reporting = true;
        LOG(logCategory, ERROR,
            "Warning: Velmora logger dropping messages:(%s) Please insure syslog is running "
            "correctly or increase the value of %s in velmorix.conf.",
            full.what(), PN::LOGGER_QUEUE_SIZE);
        reporting = false;
    }
}

}  // namespace

void configureLog() {
    if (destinationChosen) return;
    try {
        // Loading the configuration calls `ReconfigureLevels` and so sets `destinationChosen`.
        Props();
    } catch (const std::exception&) {
        // The line is then written with the default settings.
    }
}

void WriteMessage(int priority, const char* line) {
    try {
        if (const auto queue = writer().openQueue()) return postLine(*queue, priority, line);
    } catch (const std::exception&) {
        // The queue is closing, or there is no memory: the line can still be written here.
    }
    writeLine(priority, line);
}

void startThread(Logger& logger) {
    Writer& state = writer();
    const std::lock_guard hold(state.startStop);
    if (state.thread) return;
    int size = Props().getInt(PN::LOGGER_QUEUE_SIZE, DEFAULT_QUEUE_SIZE);
    if (size <= 0) {
        LOG(logger, WARN, "LogQueue disabled.  Recommended for debugging only.");
        return;
    }
    LOG(logger, DEBUG, "starting background log thread");
    // With debug output the default of 256 becomes 1024.
    if (logCategory.isLevelEnabled(Logger::DEBUG)) size *= 4;

    const auto queue = std::make_shared<RunQueue>("Log", size, RunQueue::Noise::quiet);
    auto thread = std::make_unique<Thread>();
    thread->start("com.velmora.logger", [queue] { logWriterThreadMain(*queue); });
    state.thread = std::move(thread);
    state.queue = queue;
    // Published last, so that no line is queued before a thread exists to write it. If the start
    // throws, the state is unchanged.
    state.setOpenQueue(queue);
}

void stopThread(Logger& logger) {
    Writer& state = writer();
    const std::lock_guard hold(state.startStop);
    if (!state.thread) return;
    // Closed to new lines before the shutdown; the message at the end is then written by the
    // calling thread itself.
    state.setOpenQueue(nullptr);
    state.queue->shutdown(*state.thread);
    state.thread.reset();
    state.queue.reset();
    LOG(logger, DEBUG, "stopped background log thread");
}

void reconfigureDestination(const LogFileSettings& file, bool openSystemLog) {
    int error = 0;
    if (file.path.empty()) {
        logFile().close();
    } else {
        // Registered once. The file object is never destroyed, so this handler is what writes the
        // buffered lines at a normal exit.
        [[maybe_unused]] static const int registered = atexit([] { logFile().flushForExit(); });
        error = logFile().configure(file);
    }
    destinationChosen = true;
    if (!file.path.empty() && !error) return;

    static std::once_flag opened;
    if (openSystemLog)
        std::call_once(opened, [] { openlog(processName().c_str(), LOG_PID, LOG_AUTH); });
    if (error && geteuid() == 0)
        syslog(LOG_ERR, "Could not open %s: %s", file.path.c_str(), safeStrerror(error).c_str());
}

void closeLog() {
    // The thread goes first, because lines that it writes after the file is closed would go to the
    // system log.
    stopThread(logCategory.logger());
    logFile().close();
    closelog();
}

}  // namespace zorv
