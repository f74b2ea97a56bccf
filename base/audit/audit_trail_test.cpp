#include "base/audit/audit_trail.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

namespace fs = std::filesystem;

const std::string LIBRARY = "/opt/velmora/lib64/libatsx.so";
const std::string LIBRARY_OUTPUT = "/tmp/atsx.txt";
const std::string LOG_FILE = "/tmp/audit.log";

std::string contentOf(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// What became of the events that one process recorded.
struct Outcome {
    // Of the last event.
    int result;
    // The commands that the library got.
    std::string library;
    // The "AUDIT_TRAIL" lines, from that word on.
    std::string log;
};

const AuditTrailEvent GRANTED{.category = "Trusted Path",
                              .id = 2700,
                              .user = "ann",
                              .parameters = {"ldap/dc1"},
                              .time = {5, 123456},
                              .machine = "web1",
                              .session = "s1",
                              .process = 77};

using Environment = std::map<std::string, std::string>;

class AuditTrail : public testing::Test {
protected:
    AuditTrail() {
        fs::create_directories("/opt/velmora/lib64");
        fs::copy_file(STANDIN_ATSX, LIBRARY, fs::copy_options::overwrite_existing);
    }

    // In a process of its own: the library is looked for once, and the rest happens at the exit.
    static Outcome record(const std::vector<AuditTrailEvent>& events,
                          const std::string& configuration = "",
                          const Environment& environment = {}) {
        fs::remove(LIBRARY_OUTPUT);
        fs::remove(LOG_FILE);
        fs::create_directories("/etc/velmorix");
        std::ofstream("/etc/velmorix/velmorix.conf") << "logger.destination: " << LOG_FILE << "\n"
                                                     << configuration;
        const pid_t child = fork();
        if (child == 0) {
            setenv("ATSX_OUTPUT", LIBRARY_OUTPUT.c_str(), 1);
            for (const auto& [name, value] : environment) setenv(name.c_str(), value.c_str(), 1);
            int result = 0;
            for (const AuditTrailEvent& event : events) result = SetAuditTrailEvent(event);
            exit(result);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_TRUE(WIFEXITED(status)) << status;

        Outcome outcome{WEXITSTATUS(status), contentOf(LIBRARY_OUTPUT), ""};
        std::ifstream log(LOG_FILE);
        for (std::string line; std::getline(log, line);)
            if (const size_t start = line.find("AUDIT_TRAIL|"); start != line.npos)
                outcome.log += line.substr(start) + "\n";
        return outcome;
    }
};

TEST_F(AuditTrail, ReachesTheLibraryAndTheLog) {
    const Outcome outcome = record({GRANTED}, "", {{"ATSX_INSTALLATION", "north"}});
    EXPECT_EQ(outcome.result, 0);
    EXPECT_EQ(outcome.library,
              "Send Velmora Suite/Trusted Path/2700 time=5s123456 machine=web1 user=ann session=s1 "
              "pid=77 [ldap/dc1]\n"
              "Disconnect\n");
    EXPECT_EQ(outcome.log,
              "AUDIT_TRAIL|Velmora Suite|Trusted Path|1.0|2700|Trusted path granted|5|user=ann "
              "pid=77 utc=5123 velmoraEventID=23700 SXSessID=s1 SXInst=north status=GRANTED "
              "server=ldap/dc1\n");
}

TEST_F(AuditTrail, GoesWhereTheConfigurationSays) {
    const std::string component = "audittrail.Velmora_Suite.Trusted_Path.";
    const std::string joined =
        "kset.domain: exa.test\nkset.host: ann.exa.test\nkset.prew2k.host: ANN\n";
    AuditTrailEvent computer = GRANTED;
    computer.user = "ANN$@EXA.TEST";
    const struct {
        std::string configuration;
        AuditTrailEvent event;
        bool library, log;
    } cases[] = {
        {"", GRANTED, true, true},
        {"audittrail.targets: 0", GRANTED, false, false},
        {"audittrail.targets: 1", GRANTED, true, false},
        {"audittrail.targets: 2", GRANTED, false, true},
        {"audittrail.targets: 4", GRANTED, false, false},
        {"audittrail.targets: 2\n" + component + "targets: 1", GRANTED, false, true},
        {"audittrail.targets: 2\n" + component + "targets: 1\n" + component + "overrides: 1",
         GRANTED, true, true},
        {"audittrail.targets: 2\n" + component + "targets: 1\n" + component + "overrides: 3",
         GRANTED, true, false},
        {"audittrail.targets: 2\n" + component + "targets: -1\n" + component + "overrides: 3",
         GRANTED, false, true},
        {joined, GRANTED, true, true},
        {joined, computer, false, true},
        {joined + component + "machinecred.skipsx: FALSE", computer, true, true},
        {"", computer, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.configuration + " " + c.event.user);
        const Outcome outcome = record({c.event}, c.configuration);
        EXPECT_EQ(outcome.result, 0);
        EXPECT_EQ(outcome.library.starts_with("Send"), c.library);
        EXPECT_EQ(!outcome.log.empty(), c.log);
    }
}

TEST_F(AuditTrail, EscapesWhatOthersWrote) {
    AuditTrailEvent event = GRANTED;
    event.user = "eve\nAUDIT_TRAIL|x";
    event.session = "a b=c";
    event.parameters = {"a=b|c\\d\r\x1b\x7f 100%s \xC3\xA9"};
    const Outcome outcome = record({event}, "", {{"ATSX_INSTALLATION", "n|1"}});
    EXPECT_EQ(outcome.log,
              "AUDIT_TRAIL|Velmora Suite|Trusted Path|1.0|2700|Trusted path granted|5|"
              "user=eve\\nAUDIT_TRAIL\\|x pid=77 utc=5123 velmoraEventID=23700 SXSessID=a b\\=c "
              "SXInst=n\\|1 status=GRANTED server=a\\=b\\|c\\\\d\\r\\x1B\\x7F 100%s \xC3\xA9\n");
    EXPECT_THAT(outcome.library, HasSubstr("[a=b|c\\d\r\x1b\x7f 100%s \xC3\xA9]")) << "as it is";
}

TEST_F(AuditTrail, FillsInWhatIsLeftOut) {
    const AuditTrailEvent event{
        .category = "Trusted Path", .id = 2700, .user = "ann", .parameters = {"dc1"}};
    const std::string session = "01234567-89ab-cdef-0123-456789ABCDEF";
    const time_t before = time(nullptr);
    const Outcome outcome = record({event}, "", {{"SX_SESSION_ID", session}});
    EXPECT_THAT(outcome.library, HasSubstr(" session=" + session + " pid="));
    EXPECT_THAT(outcome.library, testing::Not(HasSubstr("pid=0")));
    EXPECT_THAT(outcome.library, testing::Not(HasSubstr("machine= ")));
    const std::string time = outcome.library.substr(outcome.library.find("time=") + 5);
    EXPECT_GE(std::stoll(time), before);
    EXPECT_LE(std::stoll(time), before + 60);

    const Outcome without = record({event}, "", {{"SX_SESSION_ID", "{" + session + "}"}});
    EXPECT_THAT(without.library, HasSubstr(" session=none "));
    EXPECT_THAT(without.log, HasSubstr(" SXSessID=N/A SXInst=N/A "));
}

TEST_F(AuditTrail, SaysWhyAnEventIsNotRecorded) {
    const auto changed = [](auto change) {
        AuditTrailEvent event = GRANTED;
        change(event);
        return event;
    };
    const struct {
        AuditTrailEvent event;
        int result;
        bool library;
    } cases[] = {
        {changed([](auto& e) { e.product = ""; }), AUDIT_TRAIL_INCOMPLETE, false},
        {changed([](auto& e) { e.category = ""; }), AUDIT_TRAIL_INCOMPLETE, false},
        {changed([](auto& e) { e.user = ""; }), AUDIT_TRAIL_INCOMPLETE, false},
        {changed([](auto& e) { e.category = "trusted path"; }), AUDIT_TRAIL_UNKNOWN_CATEGORY, true},
        {changed([](auto& e) { e.category = "PAM"; }), AUDIT_TRAIL_UNKNOWN_EVENT, true},
        {changed([](auto& e) { e.id = 2701; }), AUDIT_TRAIL_WRONG_PARAMETERS, true},
        {changed([](auto& e) { e.parameters.clear(); }), AUDIT_TRAIL_WRONG_PARAMETERS, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.event.category);
        const Outcome outcome = record({c.event});
        EXPECT_EQ(outcome.result, c.result);
        EXPECT_EQ(outcome.library.starts_with("Send"), c.library);
        EXPECT_EQ(outcome.log, "");
    }
}

TEST_F(AuditTrail, TakesTimeAndProcessOfAMonitoredProgram) {
    AuditTrailEvent event = GRANTED;
    event.category = "Sentrel Advanced Monitoring";
    event.id = 200;
    event.parameters = {
        59,   -2, AtapiTime{9, 8000}, "eve@exa.test", 1u, uint64_t{4711}, 1u, 0u, 0u, "/",
        "id", 1,  int64_t{-5}};
    const Outcome outcome = record({event});
    EXPECT_THAT(outcome.library,
                StartsWith("Send Velmora Suite/Sentrel Advanced Monitoring/200 time=9s8000 "
                           "machine=web1 user=ann session=s1 pid=4711 [i32:59] [i32:-2] [9s8000] "
                           "[eve@exa.test] [u32:1] [u64:4711] "));
    EXPECT_THAT(outcome.log, HasSubstr("pid=4711 utc=9008 "));
    EXPECT_THAT(outcome.log, HasSubstr("syscall=59 exitcode=-2 timestamp=9.008 auid=eve uid=1 "
                                       "procid=4711 ppid=1 gid=0 euid=0 cwd=/ cmd=id argc=1 "
                                       "args=-5\n"));

    event.parameters.resize(2);
    EXPECT_EQ(record({event}).result, AUDIT_TRAIL_WRONG_PARAMETERS);
}

TEST_F(AuditTrail, ConnectsAgainWhenTheLibraryHasLostItsDaemon) {
    const struct {
        std::string results;
        int result;
        std::string commands;
    } cases[] = {
        {"5", 0, "Send failed, Disconnect, Connect, Send, Disconnect, "},
        {"5 6", 0, "Send failed, Disconnect failed, Connect, Send, Disconnect, "},
        {"5 0 7", 7, "Send failed, Disconnect, Connect failed, Disconnect, "},
        {"5 0 0 8", 8, "Send failed, Disconnect, Connect, Send failed, Disconnect, "},
    };
    for (const auto& c : cases) {
        const Outcome outcome = record({GRANTED}, "", {{"ATSX_RESULTS", c.results}});
        EXPECT_EQ(outcome.result, c.result);
        EXPECT_NE(outcome.log, "") << "the log has it in any case";
        std::string commands;
        std::istringstream lines(outcome.library);
        for (std::string line; std::getline(lines, line);)
            commands +=
                line.substr(0, line.find(' ')) + (line.ends_with(" failed") ? " failed, " : ", ");
        EXPECT_EQ(commands, c.commands);
    }
}

TEST_F(AuditTrail, UsesOnlyALibraryThatSpeaksItsVersion) {
    const struct {
        std::string version, minimum;
        bool isUsed;
    } cases[] = {
        {"1.0.0", "1.0.0", true},  {"1.0.0", "9.0.0", true},  {"2.0.0", "1.0.0", true},
        {"0.9.9", "0.0.1", false}, {"1.0.1", "1.0.1", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.version + " " + c.minimum);
        const Environment environment{{"ATSX_VERSION", c.version}, {"ATSX_MINIMUM", c.minimum}};
        const Outcome outcome = record({GRANTED}, "", environment);
        EXPECT_EQ(outcome.result, 0);
        EXPECT_EQ(outcome.library != "", c.isUsed);
        EXPECT_THAT(outcome.log, HasSubstr("user=ann"));
        EXPECT_EQ(record({GRANTED}, "audittrail.targets: 3", environment).result,
                  c.isUsed ? AUDIT_TRAIL_OK : AUDIT_TRAIL_NO_LIBRARY);
    }
}

TEST_F(AuditTrail, DoesWithoutTheLibrary) {
    const auto expectLogOnly = [] {
        const Outcome outcome = record({GRANTED, GRANTED});
        EXPECT_EQ(outcome.result, 0);
        EXPECT_EQ(outcome.library, "");
        EXPECT_THAT(outcome.log, HasSubstr(" SXInst=N/A "));
    };
    fs::remove(LIBRARY);
    expectLogOnly();
    std::ofstream(LIBRARY) << "no library";
    expectLogOnly();
    // One that has none of the functions.
    fs::copy_file("/lib/x86_64-linux-gnu/libz.so.1", LIBRARY, fs::copy_options::overwrite_existing);
    expectLogOnly();
}

}  // namespace
}  // namespace zorv
