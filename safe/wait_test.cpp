#include "safe/wait.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <array>
#include <cerrno>

using namespace std::chrono_literals;

namespace {

class Waiting : public testing::Test {
protected:
    Waiting() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0); }
    ~Waiting() override {
        for (const int end : ends) close(end);
    }

    void hangUp() {
        close(ends[1]);
        ends[1] = -1;
    }

    std::array<int, 2> ends;
};

}  // namespace

TEST_F(Waiting, SeesDataAndRoom) {
    EXPECT_EQ(RecvWait(ends[0], 0), 0);
    EXPECT_EQ(SendWait(ends[0], 0), 1);
    ASSERT_EQ(write(ends[1], "x", 1), 1);
    EXPECT_EQ(RecvWait(ends[0], -1), 1);

    const std::array<char, 4096> bytes{};
    while (send(ends[0], bytes.data(), bytes.size(), MSG_DONTWAIT) > 0) {
    }
    EXPECT_EQ(waitFor(ends[0], POLLOUT, Deadline::after(5ms)), 0);
}

TEST_F(Waiting, ReadsWhatWasLeftBehindByAPeerThatHungUp) {
    ASSERT_EQ(write(ends[1], "x", 1), 1);
    hangUp();
    EXPECT_EQ(RecvWait(ends[0], 1), 1);
}

TEST(WaitingForAPipe, FailsWhenNobodyCanWriteAnyMore) {
    int pipeEnds[2];
    ASSERT_EQ(pipe(pipeEnds), 0);
    close(pipeEnds[1]);
    errno = EINTR;
    EXPECT_EQ(RecvWait(pipeEnds[0], 1), -1);
    EXPECT_EQ(errno, 0);
    close(pipeEnds[0]);
}

TEST_F(Waiting, KeepsItsDeadlineAmongSignals) {
    struct sigaction ignore {};
    ignore.sa_handler = [](int) {};
    sigaction(SIGALRM, &ignore, nullptr);
    const itimerval often{{0, 2000}, {0, 2000}}, never{};
    setitimer(ITIMER_REAL, &often, nullptr);

    const auto start = monotonicNow();
    EXPECT_EQ(waitFor(ends[0], POLLIN, Deadline::after(50ms)), 0);
    const auto taken = monotonicNow() - start;
    setitimer(ITIMER_REAL, &never, nullptr);
    EXPECT_GE(taken, 50ms);
    EXPECT_LT(taken, 5s);
}
