#include "base/foundation/logger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

#include <fstream>

#include "base/foundation/circular_buffer.h"
#include "base/foundation/exception.h"
#include "base/foundation/log_config.h"
#include "base/foundation/log_writer.h"
#include "safe/wait.h"

using namespace std::chrono_literals;
using namespace zorv;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

constexpr const char* LOG_FILE = "/tmp/test.log";

// The configuration sends every line to LOG_FILE at once.
class LogTest : public testing::Test {
protected:
    LogTest() {
        Props();  // its first load configures the log too
        configure({});
    }

    void configure(PropertyMap properties) {
        unlink(LOG_FILE);
        properties.insert({{"logger.destination", LOG_FILE}, {"logger.file.flush.frequency", "1"}});
        ReconfigureLevels(properties);
    }

    // What was logged since the last call, without the prefixes.
    std::vector<std::string> lines() {
        std::vector<std::string> result;
        std::ifstream file(LOG_FILE);
        for (std::string line; std::getline(file, line);)
            result.push_back(line.substr(line.find("]: ") + 3));
        if (truncate(LOG_FILE, 0) != 0) ADD_FAILURE() << LOG_FILE << " is missing";
        return result;
    }
};

}  // namespace

TEST_F(LogTest, FileLinesSayWhenWhereAndWho) {
    ASSERT_EQ(sethostname("host1.example.com", 17), 0);
    LogCategory logger("base.sample");
    LOG(logger, WARN, "disk almost full");
    std::string line;
    std::getline(std::ifstream(LOG_FILE), line);
    EXPECT_THAT(line,
                MatchesRegex("[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2} "
                             "[+-][0-9]{4} host1 [^ ]+\\[" +
                             std::to_string(getpid()) + "\\]: WARN  base.sample disk almost full"));
}

TEST_F(LogTest, LinesShowWhatTheConfigurationAsksFor) {
    const struct {
        const char *category, *showMore, *file;
        int line;
        const char *function, *expected;
    } cases[] = {
        {"base.sample", "0", "util/sample", 42, "run", "WARN  base.sample text"},
        {"base.sample", "7", "util/sample", 42, "run",
         "WARN  base.sample \"sample:42:run()\" text"},
        {"base.sample", "3", "util/sample", 0, "run", "WARN  base.sample \"sample\" text"},
        {"base.sample", "4", nullptr, 42, "run", "WARN  base.sample \"run()\" text"},
        {"client", "0", "", 0, "", "WARN  text"},
        {"client.x", "0", "", 0, "", "WARN  text"},
        {"clientx", "0", "", 0, "", "WARN  clientx text"},
        {"diag.base.sample", "0", "", 0, "", "WARN  base.sample text"},
        {"", "0", "", 0, "", "WARN   text"},
    };
    for (const auto& c : cases) {
        configure({{"logger.showmore", c.showMore}});
        getLogger(c.category).log(Logger::WARN, c.file, c.line, c.function, "%s", "text");
        EXPECT_THAT(lines(), ElementsAre(c.expected));
    }
}

TEST_F(LogTest, LinesOfAThreadCarryItsTag) {
    LogCategory logger("a");
    EXPECT_EQ(Logger::setThreadTag("T7"), "");
    LOG(logger, FATAL, "tagged");
    EXPECT_EQ(Logger::setThreadTag(nullptr), "T7");
    LOG_ERRNO(logger, INFO, ENOENT, "opening %s", "x");
    EXPECT_THAT(lines(),
                ElementsAre("FATAL <T7> a tagged", "INFO  a opening x: No such file or directory"));
}

TEST_F(LogTest, LongLinesEndAtTheirLimit) {
    LogCategory logger("a");
    LOG(logger, INFO, "%s", std::string(2000, 'x').c_str());
    ASSERT_EQ(lines().at(0).size(), 1023u);
}

TEST_F(LogTest, HexDumpsShowSixteenBytesALine) {
    getLogger("a").hexData(Logger::INFO, "caption",
                           "AB\n\xff"
                           "0123456789abcd",
                           17);
    EXPECT_THAT(lines(), ElementsAre("INFO  a caption",
                                     "INFO  a 41 42 0a ff 30 31 32 33 34 35 36 37 38 39 61 62   "
                                     "AB..0123456789ab ",
                                     "INFO  a 63 " + std::string(47, ' ') + "c "));
}

TEST_F(LogTest, CategoriesInheritTheirLevel) {
    configure(
        {{"log", "warn"}, {"log.a", "Debug"}, {"log.a.b.c", "ERROR"}, {"log.client", "FATAL"}});
    const struct {
        const char* category;
        Logger::LogLevel lowest;
    } cases[] = {{"", Logger::WARN},         {"b", Logger::WARN},        {"a", Logger::DEBUG},
                 {"a.b", Logger::DEBUG},     {"a.b.c.d", Logger::ERROR}, {"ab", Logger::WARN},
                 {"client.x", Logger::TRACE}};
    for (const auto& c : cases) {
        const Logger& logger = getLogger(c.category);
        EXPECT_TRUE(logger.isLevelEnabled(c.lowest)) << c.category;
        EXPECT_EQ(logger.isLevelEnabled(Logger::LogLevel(c.lowest - 1)), false) << c.category;
    }
    configure({});
    EXPECT_FALSE(getLogger("a.b").isLevelEnabled(Logger::DEBUG)) << "a removed key still holds";
    EXPECT_TRUE(getLogger("b").isLevelEnabled(Logger::INFO));
}

TEST_F(LogTest, MistakesInTheConfigurationAreReported) {
    configure({{"log", "verbose"},
               {"log.", "INFO"},
               {"log.a", "NONE"},
               {"logger.facility.*", "nonsense"},
               {"logger.facility.a", "nonsense"},
               {"logger.showmore.", "1"}});
    const std::string start = "WARN  com.velmora.logger ";
    EXPECT_THAT(
        lines(),
        ElementsAre(
            start + "Illegal value for property 'log': 'verbose'. Using 'INFO'.",
            start + "Illegal log name: 'log.'",
            start + "Illegal log level. Property: 'log.a', value: 'NONE'",
            start + "Illegal value facility name: 'nonsense' for 'logger.facility.*'. "
                    "Using 'auth'.",
            start + "Illegal log facility. Property: 'logger.facility.*', value: 'nonsense'",
            start + "Illegal log facility. Property: 'logger.facility.a', value: 'nonsense'",
            start + "Illegal log name: 'logger.showmore.'"));
    EXPECT_TRUE(getLogger("").isLevelEnabled(Logger::INFO));
}

TEST_F(LogTest, ExceptionsLeaveARecord) {
    configure({{"log", "DEBUG"}});
    EndOfFileException("no failure");
    IOException("broken", 5);
    KerberosException("no credentials", 6);
    const auto written = lines();
    ASSERT_EQ(written.size(), 3u);
    EXPECT_THAT(written[0], MatchesRegex("DEBUG util.except \\(zorv::IO\\) : broken \\(reference "
                                         ".*logger_test.cpp:[0-9]+ rc: 5\\)"));
    EXPECT_THAT(written[1], HasSubstr("Module=Kerberos : no credentials (reference "));
    EXPECT_EQ(written[2], "DEBUG base.except Module=Kerberos : no credentials (rc: 6)");
}

TEST_F(LogTest, CallsKeepErrno) {
    LogCategory logger("a");
    errno = E2BIG;
    LOG(logger, INFO, "line");
    EXPECT_EQ(errno, E2BIG);
}

TEST_F(LogTest, SystemLogGetsFacilityAndSeverity) {
    const int daemon = socket(AF_UNIX, SOCK_DGRAM, 0);
    const sockaddr_un address{AF_UNIX, "/dev/log"};
    ASSERT_EQ(bind(daemon, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const auto received = [&]() -> std::string {
        char text[2048];
        if (waitFor(daemon, POLLIN, Deadline::after(5s)) != 1) return "nothing";
        return {text, static_cast<size_t>(recv(daemon, text, sizeof text, 0))};
    };
    const auto priority = [](int value) { return "<" + std::to_string(value) + ">"; };

    configure({{"logger.destination", "syslog"},
               {"logger.facility.*", "local3"},
               {"logger.facility.a", "Daemon"}});
    getLogger("b").log(Logger::ERROR, "", 0, "", "%s", "first");
    EXPECT_THAT(received(), testing::AllOf(testing::StartsWith(priority(LOG_LOCAL3 | LOG_ERR)),
                                           EndsWith("]: ERROR b first")));
    getLogger("a.b").log(Logger::INFO, "", 0, "", "%s", "second");
    EXPECT_THAT(received(), testing::StartsWith(priority(LOG_DAEMON | LOG_INFO)));

    // A file that can't be written doesn't cost a line.
    configure({{"logger.destination", "/tmp/missing/log"}});
    EXPECT_THAT(received(), EndsWith("Could not open /tmp/missing/log: No such file or directory"));
    getLogger("a").log(Logger::WARN, "", 0, "", "%s", "third");
    EXPECT_THAT(received(), EndsWith("WARN  a third"));
    close(daemon);
}

TEST_F(LogTest, MemoryRingKeepsTheLatestLines) {
    LogCategory logger("ring");
    CircularBuffer& ring = getCircularBuffer();
    EXPECT_FALSE(ring.init(logger.logger())) << "the program has not allowed it";
    EXPECT_FALSE(logger.isLevelEnabled(Logger::DEBUG));

    activateCircularBuffer(true);
    configure({{"logger.memory.enabled", "yes"}, {"logger.memory.log", "DEBUG"}});
    EXPECT_TRUE(logger.isLevelEnabled(Logger::DEBUG));
    lines();
    for (int i = 0; i < 1000; ++i) LOG(logger, DEBUG, "%0300d", i);
    EXPECT_TRUE(lines().empty()) << "the ring's level is not the log's";

    const std::string memory = ring.contents();
    EXPECT_EQ(memory.size(), 128u << 10);
    const size_t end = memory.find("\n_cbuf_END__\n");
    ASSERT_NE(end, memory.npos);
    EXPECT_EQ(memory.find("_cbuf_END__", end + 13), memory.npos) << "an older mark is left";
    EXPECT_EQ(memory.substr(end - 5, 5), "00999");
    EXPECT_THAT(memory.substr(0, end), testing::StartsWith("_cbuf "));
    EXPECT_THAT(memory.substr(0, end), Not(HasSubstr("\n\n")));

    reconfigureCircularBuffer(false, "error");
    EXPECT_FALSE(logger.isLevelEnabled(Logger::DEBUG));
}

// What was held back must reach the file, however the program ends.
TEST_F(LogTest, EndingLosesNoLine) {
    const auto endWith = [](const char* line, void (*end)()) {
        if (fork() == 0) {
            ReconfigureLevels({{"logger.destination", LOG_FILE}});
            getLogger("a").log(Logger::INFO, "", 0, "", "%s", line);
            end();
            getLogger("a").log(Logger::FATAL, "", 0, "", "%s", "after the end");
            _exit(0);
        }
        wait(nullptr);
    };
    endWith("shut down", shutdownLogging);
    EXPECT_THAT(lines(), ElementsAre("INFO  a shut down"));
    endWith("exit", [] { exit(0); });
    EXPECT_THAT(lines(), ElementsAre("INFO  a exit"));
}

TEST(LevelFromName, KnowsTheNamesInAnyCase) {
    const struct {
        const char* name;
        int level;
    } cases[] = {{"", Logger::INFO},
                 {"warn", Logger::WARN},
                 {"DISABLED", Logger::DISABLED},
                 {"NONE", -1},
                 {"WARNING", -1}};
    for (const auto& c : cases) EXPECT_EQ(levelFromName(c.name), c.level) << c.name;
}
