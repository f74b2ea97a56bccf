#include "base/system/command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/foundation/exception.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const std::string LOG_FILE = "/tmp/command.log";

std::string contentOf(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

class Command : public testing::Test {
protected:
    Command() {
        std::filesystem::remove(LOG_FILE);
        ReconfigureLevels({{"logger.destination", LOG_FILE},
                           {"logger.file.flush.frequency", "1"},
                           {"log.util.cmdexec", "DEBUG"}});
    }

    // What was logged since the last call.
    static std::string logged() {
        const std::string text = contentOf(LOG_FILE);
        std::filesystem::resize_file(LOG_FILE, 0);
        return text;
    }
};

void makeScript(const std::string& path, const std::string& text, mode_t mode = 0755) {
    std::ofstream(path) << "#!/bin/sh\n" << text << "\n";
    ASSERT_EQ(chmod(path.c_str(), mode), 0);
}

TEST_F(Command, AddsItsOutputToTheFile) {
    makeScript("/srv/talk", "read line || echo nothing; echo \"$# $1 $NAME\"; echo error >&2");
    const SpawnOptions options{.environment = {{"NAME=value"}}};
    EXPECT_EQ(CmdExec({"/srv/talk", "a b"}, SpawnMode::wait, options, "/tmp/output"), 0);
    EXPECT_EQ(CmdExec({"/srv/talk"}, SpawnMode::wait, options, "/tmp/output"), 0);
    EXPECT_EQ(contentOf("/tmp/output"), "nothing\n1 a b value\nerror\nnothing\n0  value\nerror\n");
    struct stat status;
    ASSERT_EQ(stat("/tmp/output", &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0600u);

    makeScript("/srv/descriptors", "[ -e /proc/self/fd/1 ] && [ -e /proc/self/fd/2 ]");
    EXPECT_EQ(CmdExec({"/srv/descriptors"}, SpawnMode::wait, {}, "/none/output"), 0);
}

TEST_F(Command, RunsAHookThatOnlyRootCanChange) {
    makeScript("/srv/my hook", "echo $# >/tmp/hook");
    EXPECT_EQ(runHook("/srv/my hook", Deadline::after(5s)), 0);
    EXPECT_EQ(contentOf("/tmp/hook"), "0\n");

    std::filesystem::remove("/tmp/hook");
    makeScript("/srv/shared", "echo >/tmp/hook", 0777);
    makeScript("/srv/foreign", "echo >/tmp/hook");
    ASSERT_EQ(chown("/srv/foreign", 1000, 0), 0);
    makeScript("/srv/text", "echo >/tmp/hook", 0644);
    makeScript("/tmp/open", "echo >/tmp/hook");
    for (const char* unsafe : {"", "my hook", "/srv/none", "/srv/shared", "/srv/foreign",
                               "/srv/text", "/tmp/open", "/srv/my hook; id"})
        EXPECT_THROW(runHook(unsafe, Deadline::after(5s)), FileSecurityException) << unsafe;
    EXPECT_FALSE(std::filesystem::exists("/tmp/hook"));
}

TEST_F(Command, TellsHowAHookFailed) {
    makeScript("/srv/hook", "exit 3");
    EXPECT_EQ(runHook("/srv/hook", Deadline::after(5s)), 3 << 8);
    EXPECT_THAT(logged(), HasSubstr("'/srv/hook' exited with status 3"));

    makeScript("/srv/hook", "kill -9 $$");
    EXPECT_EQ(runHook("/srv/hook", Deadline::after(5s)), SIGKILL);
    EXPECT_THAT(logged(), HasSubstr("'/srv/hook' terminated by signal 9"));

    EXPECT_EQ(CmdExec({}, SpawnMode::wait), -1);
    EXPECT_EQ(CmdExec({"/srv/none"}, SpawnMode::start), -1);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_THAT(logged(), HasSubstr("Cannot execute /srv/none: No such file or directory"));
}

TEST_F(Command, EndsAHookThatTakesTooLong) {
    makeScript("/srv/slow", "exec sleep 60");
    const auto start = monotonicNow();
    EXPECT_EQ(runHook("/srv/slow", Deadline::after(300ms)), -1);
    EXPECT_EQ(errno, ETIMEDOUT);
    EXPECT_LT(monotonicNow() - start, 5s);
    EXPECT_THAT(logged(), HasSubstr("Timeout waiting for /srv/slow to complete"));

    int status = 0;
    EXPECT_GT(waitpid(-1, &status, 0), 0);
    EXPECT_EQ(status, SIGTERM);
}

TEST_F(Command, UpdatesTheDnsServerWhenThatIsWanted) {
    makeScript("/srv/update", "echo \"$#$1$2\"");
    Props().setProperty("quorad.dynamic.dns.command", "  /srv/update   -U -m ");
    Props().setProperty("quorad.dynamic.dns.error_file", "/tmp/update");
    for (const char* off : {"false", "on"}) {
        Props().setProperty("quorad.dynamic.dns.enabled", off);
        EXPECT_EQ(DynamicDnsUpdate(), 0);
    }
    Props().setProperty("quorad.dynamic.dns.enabled", "Yes");
    const int process = DynamicDnsUpdate();
    ASSERT_GT(process, 0);
    EXPECT_EQ(waitpid(process, nullptr, 0), process);
    EXPECT_EQ(contentOf("/tmp/update"), "2-U-m\n");
}

}  // namespace
}  // namespace zorv
