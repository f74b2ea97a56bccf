#include "base/system/active_users.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utmpx.h>

#include <fstream>

namespace zorv {
namespace {

using testing::ElementsAre;

TEST(ActiveUsers, OwnProcesses) {
    constexpr uid_t USER = 54321;
    EXPECT_FALSE(IsActiveUsername(USER));

    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t process = fork();
    if (process == 0) {
        if (setuid(USER) != 0) _exit(1);
        if (write(ready[1], "", 1) == 1) pause();
        _exit(1);
    }
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_TRUE(IsActiveUsername(USER));
    EXPECT_THAT(CurrentUsers(), ElementsAre(0, USER));

    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
    EXPECT_FALSE(IsActiveUsername(USER));
    EXPECT_TRUE(IsActiveUsername(0));
}

void logIn(const char* user, const char* terminal, pid_t process) {
    utmpx session{};
    session.ut_type = USER_PROCESS;
    session.ut_pid = process;
    strncpy(session.ut_user, user, sizeof session.ut_user);
    strncpy(session.ut_line, terminal, sizeof session.ut_line);
    strncpy(session.ut_id, terminal + 3, sizeof session.ut_id);
    setutxent();
    ASSERT_TRUE(pututxline(&session));
    endutxent();
}

TEST(ActiveUsers, HaveSessions) {
    std::ofstream("/run/utmp");
    const pid_t ended = fork();
    if (ended == 0) _exit(0);
    waitpid(ended, nullptr, 0);

    logIn("erin", "pts1", getpid());
    logIn("dave", "pts2", getpid());
    logIn("dave", "pts3", getpid());
    logIn("gone", "pts4", ended);
    EXPECT_THAT(CurrentUsers_UTMP(), ElementsAre("dave", "erin"));
}

}  // namespace
}  // namespace zorv
