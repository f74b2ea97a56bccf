#include "base/foundation/log_writer.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <thread>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/thread.h"
#include "safe/deadline.h"

using namespace std::chrono_literals;
using namespace zorv;
using testing::HasSubstr;

namespace {

constexpr const char* LOG_FILE = "/tmp/test.log";
LogCategory logger("test.writer");

void configure(const char* level) {
    Props();  // its first load configures the log too
    ReconfigureLevels({{"logger.destination", LOG_FILE},
                       {"logger.file.flush.frequency", "1"},
                       {"log", level},
                       {"log.test.writer", "INFO"}});
}

// The lines that hold `text`.
std::vector<std::string> linesWith(const std::string& text) {
    std::vector<std::string> result;
    std::ifstream file(LOG_FILE);
    for (std::string line; std::getline(file, line);)
        if (line.find(text) != line.npos) result.push_back(line);
    return result;
}

}  // namespace

TEST(LogWriter, NoLineIsLostWhileAllElseChanges) {
    constexpr int THREADS = 4;
    constexpr int LINES = 500;
    unlink(LOG_FILE);
    configure("INFO");
    const auto queue = getTimeQueue("background", true);
    Thread consumer;
    consumer.start("background", [&] {
        try {
            queue->run();
        } catch (const QueueInterrupted&) {
        }
    });

    std::atomic<int> tasks{0};
    std::atomic<bool> done{false};
    std::vector<std::thread> loggers;
    for (int thread = 0; thread < THREADS; ++thread)
        loggers.emplace_back([&, thread] {
            for (int line = 0; line < LINES; ++line) {
                LOG(logger, INFO, "line %d of %d.", line, thread);
                getLogger("test.writer." + std::to_string(line % 50));
                IOException("recorded at DEBUG");
                if (line % 10 == 0)
                    postEvent(
                        "count", 0s, [&] { LOG(logger, INFO, "task %d.", ++tasks); }, false, false,
                        "background");
            }
        });
    std::thread reloader([&] {
        for (int round = 0; !done; ++round) configure(round % 2 ? "INFO" : "DEBUG");
    });
    std::thread starter([&] {
        while (!done) {
            startThread(logger.logger());
            std::this_thread::sleep_for(1ms);
            stopThread(logger.logger());
        }
    });
    for (auto& thread : loggers) thread.join();
    done = true;
    reloader.join();
    starter.join();
    // Removing the queue drops the tasks that it has not run yet.
    const Deadline deadline = Deadline::after(1min);
    while (tasks < THREADS * LINES / 10 && !deadline.hasPassed()) std::this_thread::sleep_for(1ms);
    delRunQueue("background", consumer);

    EXPECT_EQ(linesWith("INFO  test.writer line ").size(), size_t{THREADS * LINES});
    EXPECT_EQ(tasks, THREADS * LINES / 10);
    EXPECT_EQ(linesWith("> test.writer task ").size(), size_t(tasks));
}

// A FIFO that nobody reads stands for a log that hangs.
TEST(LogWriter, TellsWhenLinesWereDropped) {
    constexpr const char* FIFO = "/tmp/test.fifo";
    ASSERT_EQ(mkfifo(FIFO, 0600), 0);
    const int reader = open(FIFO, O_RDONLY | O_NONBLOCK);
    const int writer = open(FIFO, O_WRONLY | O_NONBLOCK);
    ASSERT_GE(writer, 0);
    while (write(writer, "x", 1) == 1) {
    }

    Props().setProperty("logger.queue.size", "4");
    ReconfigureLevels({{"logger.destination", FIFO}, {"logger.file.flush.frequency", "1"}});
    startThread(logger.logger());
    // Nobody wants to wait for the whole back-off.
    class : public Clock {
        Monotonic monotonic() const override { return Monotonic(1min * ++m_calls); }
        mutable std::atomic<int> m_calls{0};
    } leaping;
    replaceClock(&leaping);
    for (int line = 0; line < 10; ++line) LOG(logger, INFO, "line %d", line);
    replaceClock(nullptr);

    ASSERT_EQ(fcntl(reader, F_SETFL, 0), 0);
    std::string text;
    std::thread drain([&] {
        char buffer[4096];
        for (ssize_t size; (size = read(reader, buffer, sizeof buffer)) > 0;)
            text.append(buffer, size);
    });
    stopThread(logger.logger());
    configure("INFO");
    close(writer);
    drain.join();
    EXPECT_THAT(text, HasSubstr("log Warning: Velmora logger dropping messages:(runqueue full 4) "
                                "Please insure syslog is running correctly or increase the value "
                                "of logger.queue.size in velmorix.conf."));
}
