/*
 * Runs eight threads that each spawn ten echo programs and read the output through a pipe of their
 * own. A reader sees end of file only when the last copy of the write end is closed, so a copy
 * inherited by another thread's program would hold it up. At the end the main thread reaps the
 * programs that were started without a wait.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "base/system/spawn.h"
#include "safe/descriptor.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

std::string readToEnd(int descriptor) {
    std::string text;
    char buffer[64];
    for (ssize_t size; (size = read(descriptor, buffer, sizeof buffer)) > 0;)
        text.append(buffer, size);
    return text;
}

// Each thread sees its own program's output end, although programs of the others still run.
TEST(SpawnThreads, KeepTheirProgramsApart) {
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 8; ++thread) {
        threads.emplace_back([thread] {
            for (int round = 0; round < 10; ++round) {
                // Thread 3 in round 4 echoes 304. Ten rounds stay below the step of 100, so no two
                // programs share a word.
                const std::string word = std::to_string(100 * thread + round);
                int ends[2];
                // The flag is set as the pipe is made; set later, another thread could spawn in
                // between and pass the ends on.
                ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
                const Descriptor input(ends[0]);
                Descriptor output(ends[1]);
                const SpawnOptions options{.descriptors = {-1, output, 2},
                                           .deadline = Deadline::after(1min)};
                const auto mode = round % 2 ? SpawnMode::wait : SpawnMode::start;
                const int result = spawnfve(mode, "/bin/echo", {"echo", word}, options);
                if (mode == SpawnMode::wait) {
                    EXPECT_EQ(result, 0);
                } else {
                    EXPECT_GT(result, 0);
                }
                // The test's own write end must go first, or the read below would never see the
                // end.
                output = Descriptor();
                EXPECT_EQ(readToEnd(input), word + "\n");
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    const auto limit = Deadline::after(10s);
    siginfo_t child;
    // WNOWAIT leaves an exited child for reapChildren to collect. The call returns 0 while
    // children exist, even running ones, and fails with ECHILD after the last.
    while (waitid(P_ALL, 0, &child, WEXITED | WNOHANG | WNOWAIT) == 0 && !limit.hasPassed())
        reapChildren();
    EXPECT_EQ(errno, ECHILD);
}

}  // namespace
}  // namespace zorv
