/*
 * Runs the loading of the audit library, its reconnection and its shutdown against a test library
 * placed at `LIBRARY`. The loader keeps its state for the life of a process, so each case forks
 * and hands its result back as the child's exit status. Cases are steered by environment variables
 * set in the parent, which the child inherits, and judged by the text that the test library and
 * the log leave behind.
 */
#include "base/audit/audit_library.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/audit/test_trail.h"

namespace zorv {
namespace {

using testing::HasSubstr;

namespace fs = std::filesystem;

// A process looks for the library once, so each case has a process of its own.
template <class Action>
int inNewProcess(Action action) {
    // The child leaves through `_exit`, so neither exit handlers nor static destructors run in it.
    // That is why the command lists below end without a "Disconnect". A child killed by a signal
    // gives -1.
    const pid_t child = fork();
    if (child == 0) {
        prepareOutput();
        _exit(action());
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// Only the library is a target here, so the result is the library's alone. The property is set in
// the child and leaves the parent as it was.
int recordForLibrary() {
    Props().setProperty("audittrail.targets", "1");
    return SetAuditTrailEvent(GRANTED);
}

// Installs the library anew for each test, because some tests delete or overwrite it.
class AuditLibrary : public testing::Test {
protected:
    AuditLibrary() { installLibrary(); }
    ~AuditLibrary() override {
        for (const char* name : {"ATSX_RESULTS", "ATSX_VERSION", "ATSX_MINIMUM"}) unsetenv(name);
    }
};

TEST_F(AuditLibrary, ConnectsAgainWhenItHasLostItsDaemon) {
    const struct {
        // The results of successive commands, 0 once they run out. With "5 0 7" the send fails
        // with 5, the disconnect succeeds and the connect fails with 7, which becomes the event's
        // result.
        const char* results;
        int result;
        std::string commands;
    } cases[] = {
        {"5", 0, "Send failed, Disconnect, Connect, Send, "},
        {"5 6", 0, "Send failed, Disconnect failed, Connect, Send, "},
        {"5 0 7", 7, "Send failed, Disconnect, Connect failed, "},
        {"5 0 0 8", 8, "Send failed, Disconnect, Connect, Send failed, "},
    };
    for (const auto& c : cases) {
        setenv("ATSX_RESULTS", c.results, 1);
        EXPECT_EQ(inNewProcess([] { return SetAuditTrailEvent(GRANTED); }), c.result);
        EXPECT_THAT(logOutput(), HasSubstr("user=ann")) << "the log has it in any case";
        std::string commands;
        std::istringstream lines(libraryOutput());
        for (std::string line; std::getline(lines, line);)
            commands +=
                line.substr(0, line.find(' ')) + (line.ends_with(" failed") ? " failed, " : ", ");
        EXPECT_EQ(commands, c.commands);
    }
}

TEST_F(AuditLibrary, IsToldWhenTheProcessEnds) {
    inNewProcess([] {
        recordForLibrary();
        // Unlike `_exit`, this runs the static destructors and exit handlers, so a "Disconnect"
        // follows the send.
        exit(0);
        return 0;
    });
    EXPECT_THAT(libraryOutput(), testing::MatchesRegex("Send .*\nDisconnect\n"));
}

TEST_F(AuditLibrary, MustSpeakOurVersion) {
    // Version 1.0.0 is accepted whatever its minimum, and 2.0.0 because its minimum reaches down
    // to 1.0.0. Version 1.0.1 with minimum 1.0.1 is refused, and so is the older 0.9.9.
    const struct {
        const char *version, *minimum;
        int result;
    } cases[] = {
        {"1.0.0", "9.0.0", AUDIT_TRAIL_OK},
        {"2.0.0", "1.0.0", AUDIT_TRAIL_OK},
        {"0.9.9", "0.0.1", AUDIT_TRAIL_NO_LIBRARY},
        {"1.0.1", "1.0.1", AUDIT_TRAIL_NO_LIBRARY},
    };
    for (const auto& c : cases) {
        setenv("ATSX_VERSION", c.version, 1);
        setenv("ATSX_MINIMUM", c.minimum, 1);
        EXPECT_EQ(inNewProcess(recordForLibrary), c.result) << c.version << " " << c.minimum;
        EXPECT_EQ(libraryOutput() != "", c.result == AUDIT_TRAIL_OK);
    }
}

TEST_F(AuditLibrary, MayBeMissing) {
    const auto expectLogOnly = [] {
        EXPECT_EQ(inNewProcess([] { return SetAuditTrailEvent(GRANTED); }), AUDIT_TRAIL_OK);
        EXPECT_THAT(logOutput(), HasSubstr(" SXInst=N/A "));
        EXPECT_EQ(inNewProcess(recordForLibrary), AUDIT_TRAIL_NO_LIBRARY);
    };
    fs::remove(LIBRARY);
    expectLogOnly();
    // One that has none of the functions.
    fs::copy_file("/lib/x86_64-linux-gnu/libz.so.1", LIBRARY);
    expectLogOnly();
}

TEST_F(AuditLibrary, IsTriedAgainWhenItCannotBeLoaded) {
    std::ofstream(LIBRARY) << "half a library";
    EXPECT_EQ(inNewProcess([] {
                  // Both attempts share one process. The first result is the tens digit and the
                  // second the units, so 1 and then 0 give 10.
                  const int before = recordForLibrary();
                  installLibrary();
                  return 10 * before + recordForLibrary();
              }),
              10 * AUDIT_TRAIL_NO_LIBRARY + AUDIT_TRAIL_OK);
}

}  // namespace
}  // namespace zorv
