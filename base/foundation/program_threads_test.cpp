// The whole folder as a program uses it: configured by its file, logging, keeping settings and
// doing timed work.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/process.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/setting.h"
#include "base/foundation/thread.h"
#include "safe/wait.h"

using namespace std::chrono_literals;
using namespace zorv;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr const char* LOG_FILE = "/tmp/program.log";
LogCategory logger("program.work");

void writeConfiguration(const std::string& text) {
    mkdir("/etc/velmorix", 0755);
    std::ofstream("/etc/velmorix/velmorix.conf") << text;
}

std::string fileContent() {
    std::ostringstream text;
    text << std::ifstream(LOG_FILE).rdbuf();
    return text.str();
}

class SystemLog final {
public:
    SystemLog() {
        const sockaddr_un address{AF_UNIX, "/dev/log"};
        EXPECT_EQ(bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    }
    ~SystemLog() { close(m_socket); }

    std::string next() {
        char text[2048];
        if (waitFor(m_socket, POLLIN, Deadline::after(5s)) != 1) return "nothing";
        return {text, static_cast<size_t>(recv(m_socket, text, sizeof text, 0))};
    }

private:
    const int m_socket = socket(AF_UNIX, SOCK_DGRAM, 0);
};

}  // namespace

TEST(Program, FollowsItsConfiguration) {
    SystemLog systemLog;
    writeConfiguration(
        "# The system log gets everything from warnings on.\n"
        "log: WARN\n"
        "logger.facility." +
        processName() + ": local2\n");

    // The first line reads the configuration, wherever it comes from.
    LOG(logger, ERROR, "started");
    EXPECT_THAT(systemLog.next(), testing::StartsWith("<147>"));
    LOG(logger, INFO, "not for the log");

    writeConfiguration(std::string("log: WARN\n"
                                   "log.program: DEBUG\n"
                                   "logger.file.flush.frequency = 1\n"
                                   "logger.destination: ") +
                       LOG_FILE + "\n");
    Props(true);
    LOG(logger, DEBUG, "reloaded");
    EXPECT_THAT(fileContent(), HasSubstr("DEBUG program.work reloaded\n"));
    EXPECT_THAT(fileContent(), Not(HasSubstr("not for the log")));

    const auto queue = getTimeQueue("bg-MAIN", true);
    Thread consumer;
    consumer.start("bg-MAIN", [&] {
        try {
            queue->run();
        } catch (const QueueInterrupted&) {
        }
    });
    std::atomic<int> runs{0};
    ASSERT_TRUE(postEvent(
        "count", 0s,
        [&] {
            saveSetting("runs", std::to_string(++runs), SettingAccess::open);
            LOG(logger, INFO, "run %d", runs.load());
        },
        true, true, "bg-MAIN"));
    while (runs < 3) std::this_thread::sleep_for(1ms);
    delRunQueue("bg-MAIN", consumer);
    EXPECT_EQ(loadSetting("runs"), std::to_string(runs));
    EXPECT_THAT(fileContent(), HasSubstr("INFO  <bg-MAIN:count> program.work run 3\n"));

    writeConfiguration("log: ERROR\n");
    Props(true);
    LOG(logger, WARN, "below the level");
    LOG(logger, ERROR, "back in the system log");
    EXPECT_THAT(systemLog.next(), HasSubstr("back in the system log"));
}
