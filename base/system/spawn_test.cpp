#include "base/system/spawn.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/foundation/exception.h"
#include "base/system/program_output.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

int exitCode(int status) { return WIFEXITED(status) ? WEXITSTATUS(status) : -1; }

int shell(const std::string& script, const SpawnOptions& options = {},
          SpawnMode mode = SpawnMode::wait) {
    return spawnfve(mode, "/bin/sh", {"sh", "-c", script}, options);
}

// What the script writes to its standard output.
std::string outputOf(const std::string& script, SpawnOptions options = {},
                     SpawnMode mode = SpawnMode::wait) {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    options.descriptors = {0, ends[1], 2};
    EXPECT_NE(shell(script, options, mode), -1);
    close(ends[1]);
    std::string output;
    char buffer[512];
    for (ssize_t size; (size = read(ends[0], buffer, sizeof buffer)) > 0;)
        output.append(buffer, size);
    close(ends[0]);
    return output;
}

// What a program that was started may change for the caller: descriptors, handlers, signal mask.
struct ProcessState {
    std::vector<std::string> descriptors;
    std::vector<void (*)(int)> handlers;
    std::vector<int> blocked;

    ProcessState() {
        for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
            descriptors.push_back(entry.path().filename());
        sigset_t mask;
        pthread_sigmask(SIG_SETMASK, nullptr, &mask);
        for (int number = 1; number < NSIG; ++number) {
            struct sigaction action {};
            sigaction(number, nullptr, &action);
            handlers.push_back(action.sa_handler);
            blocked.push_back(sigismember(&mask, number));
        }
    }
    bool operator==(const ProcessState&) const = default;
};

class Spawn : public testing::Test {
protected:
    void TearDown() override {
        EXPECT_TRUE(ProcessState() == m_before);
        const auto limit = Deadline::after(5s);
        while (hasChildren() && !limit.hasPassed()) reapChildren();
        EXPECT_FALSE(hasChildren());
    }

private:
    // Looks without collecting.
    static bool hasChildren() {
        siginfo_t child;
        return waitid(P_ALL, 0, &child, WEXITED | WNOHANG | WNOWAIT) == 0;
    }

    const ProcessState m_before;
};

TEST_F(Spawn, ReportsHowTheProgramEnded) {
    EXPECT_EQ(exitCode(shell("exit 7")), 7);
    const int killed = shell("kill -9 $$");
    EXPECT_TRUE(WIFSIGNALED(killed) && WTERMSIG(killed) == SIGKILL);

    errno = 0;
    EXPECT_EQ(spawnfve(SpawnMode::wait, "/nowhere", {"nowhere"}), -1);
    EXPECT_EQ(errno, ENOENT);
    std::ofstream("/tmp/bad-interpreter") << "#!/nowhere\n";
    std::filesystem::permissions("/tmp/bad-interpreter", std::filesystem::perms(0755));
    EXPECT_EQ(exitCode(spawnfve(SpawnMode::wait, "/tmp/bad-interpreter", {"x"})), 256 - ENOENT);
    for (const std::vector<int>& descriptors : {std::vector<int>{}, {0, 1, 2, -1, -1, -1, 1}}) {
        errno = 0;
        EXPECT_EQ(spawnfve(SpawnMode::start, "/tmp/bad-interpreter", {"x"}, {descriptors}), -1);
        EXPECT_EQ(errno, ENOENT);
    }
}

TEST_F(Spawn, ArrangesDescriptorsAndClosesAllOthers) {
    int ends[2], other[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(pipe(other), 0);  // without close-on-exec
    ASSERT_EQ(write(ends[1], "from the pipe\n", 14), 14);
    const int out = open("/tmp/descriptors", O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    const int status = shell("read line; echo \"$line\" >&2; cd /proc/self/fd; echo * >&2",
                             {.descriptors = {ends[0], -1, out}});
    EXPECT_EQ(exitCode(status), 0);
    std::stringstream text;
    text << std::ifstream("/tmp/descriptors").rdbuf();
    // The shell lists the directory through the one descriptor that was free, 1.
    EXPECT_EQ(text.str(), "from the pipe\n0 1 2\n");
    for (int descriptor : {ends[0], ends[1], other[0], other[1], out}) close(descriptor);
}

TEST_F(Spawn, TurnsDescriptorsRound) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const int kept = dup(0);
    ASSERT_EQ(dup2(ends[1], 0), 0);
    // Entry 0 is the target of entry 2 and the other way round.
    EXPECT_EQ(exitCode(shell("echo from 2 >&2", {.descriptors = {2, 1, 0}})), 0);
    dup2(kept, 0);
    char answer[16] = {};
    EXPECT_EQ(read(ends[0], answer, sizeof answer), 7);
    EXPECT_STREQ(answer, "from 2\n");
    for (int descriptor : {ends[0], ends[1], kept}) close(descriptor);
}

TEST_F(Spawn, GivesTheEnvironmentThatIsAskedFor) {
    setenv("INHERITED", "yes", 1);
    EXPECT_EQ(outputOf("echo $INHERITED"), "yes\n");
    EXPECT_EQ(outputOf("echo $INHERITED$OWN", {.environment = {{"OWN=mine"}}}), "mine\n");
    EXPECT_EQ(outputOf("umask", {.childSetup = [] { umask(077); }}), "0077\n");
}

TEST_F(Spawn, StopsWaitingAtTheDeadline) {
    // As in the worker threads of a daemon; the program has to end all the same.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const auto start = monotonicNow();
    errno = 0;
    EXPECT_EQ(shell("exec sleep 60", {.deadline = Deadline::after(200ms), .killOnTimeout = true}),
              -1);
    EXPECT_EQ(errno, ETIMEDOUT);
    EXPECT_GE(monotonicNow() - start, 200ms);
    EXPECT_LT(monotonicNow() - start, 5s);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);

    EXPECT_EQ(exitCode(shell("sleep 0.1; exit 3", {.deadline = Deadline::after(1min)})), 3);
}

TEST_F(Spawn, StartsWithoutWaiting) {
    EXPECT_EQ(outputOf("sleep 0.1; echo done", {}, SpawnMode::start), "done\n");
}

TEST_F(Spawn, FeedsAProgramAndReadsItsOutput) {
    const std::string moreThanAPipeHolds(1'000'000, 'x');
    EXPECT_EQ(runProgram("/bin/cat", {"cat"}, moreThanAPipeHolds).output, moreThanAPipeHolds);

    const std::vector<std::string> both = {"sh", "-c", "echo out; echo error >&2; exit 3"};
    const ProgramResult result = runProgram("/bin/sh", both, "unread");
    EXPECT_EQ(result.output, "out\n");
    EXPECT_EQ(exitCode(result.status), 3);
    EXPECT_EQ(runProgram("/bin/sh", both, "", {}, ErrorOutput::collected).output, "out\nerror\n");

    EXPECT_FALSE(runProgram("/usr/bin/yes", {"yes"}).succeeded());
    EXPECT_THROW(runProgram("/nowhere", {"nowhere"}), SystemException);
    EXPECT_THROW(runProgram("/bin/sleep", {"sleep", "60"}, "", {.deadline = Deadline::after(50ms)}),
                 TimeoutException);
}

TEST_F(Spawn, ReadsOutputUnderALimitForFiles) {
    const auto runLimited = [] {
        const rlimit small{4096, 4096};
        setrlimit(RLIMIT_FSIZE, &small);
        _exit(runProgram("/bin/echo", {"echo", "out"}).output == "out\n" ? 0 : 1);
    };
    EXPECT_EXIT(runLimited(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace zorv
