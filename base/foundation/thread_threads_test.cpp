/*
 * Checks threads against the running system. The stack size, policy and priority are read back
 * inside the started thread, so the tests see what the system granted and not just what was
 * requested. Properties are shared by the whole process, which is why tests that set one in this
 * process empty it again. The test that gives up rights does so in a forked child.
 */
#include "base/foundation/thread.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "base/foundation/properties.h"

using namespace std::chrono_literals;
using zorv::Props;

TEST(Thread, SleepEndsWhenTheThreadIsStopped) {
    EXPECT_EQ(Thread::current(), nullptr);
    Thread thread;
    std::atomic<bool> wholeTime{true};
    thread.start("sleeper", [&] {
        EXPECT_EQ(Thread::current(), &thread);
        wholeTime = Thread::sleep(1h);
    });
    // This works whether or not the thread already sleeps: a flag set early makes the hour-long
    // sleep return at once.
    thread.stop();
    EXPECT_FALSE(wholeTime);
    // `stop` has already joined, so this must do nothing.
    thread.join();
}

TEST(Thread, TakesItsStackSizeFromTheConfiguration) {
    const struct {
        const char* value;
        // False means that the thread still has to run, but with another stack size than the one
        // tested for.
        bool applies;
    } cases[] = {{"1048576", true}, {"12", false}, {"-5", false}, {"abc", false}};
    for (const auto& c : cases) {
        Props().setProperty("quorad.clients.threads.stacksize", c.value);
        size_t size = 0;
        Thread thread;
        thread.start("sized", [&] {
            pthread_attr_t attributes;
            pthread_getattr_np(pthread_self(), &attributes);
            pthread_attr_getstacksize(&attributes, &size);
            pthread_attr_destroy(&attributes);
        });
        thread.join();
        EXPECT_EQ(size == 1048576, c.applies) << c.value << ": " << size;
    }
    Props().setProperty("quorad.clients.threads.stacksize", "");
}

TEST(Thread, RunsWithRealTimePriorityWhereThatIsPermitted) {
    Props().setProperty("quorad.clients.threads.priority", "Yes");
    int policy = -1;
    sched_param first{}, raised{};
    Thread thread;
    thread.start("urgent", [&] {
        pthread_getschedparam(pthread_self(), &policy, &first);
        Thread::changePriority(5);
        pthread_getschedparam(pthread_self(), &policy, &raised);
    });
    thread.join();
    // Emptied before the checks, because a failed ASSERT_NE or a skip leaves the test.
    Props().setProperty("quorad.clients.threads.priority", "");
    ASSERT_NE(policy, -1) << "the thread did not run";
    // `start` falls back to normal scheduling without an error, so only the policy seen in the
    // thread tells.
    if (policy != SCHED_FIFO) GTEST_SKIP() << "real-time scheduling is not permitted here";
    EXPECT_EQ(raised.sched_priority, first.sched_priority + 5);
}

TEST(Thread, RunsWithoutRealTimePriorityWhereThatIsRefused) {
    const pid_t child = fork();
    if (child == 0) {
        // The limit binds only a process without privileges, so the change of user below is needed
        // too.
        const rlimit none{0, 0};
        if (setrlimit(RLIMIT_RTPRIO, &none) != 0) _exit(2);
        // A user namespace may have no other user, but there root has no such right either.
        if (setuid(65534) != 0 && errno != EINVAL) _exit(3);
        Props().setProperty("quorad.clients.threads.priority", "1");
        bool ran = false;
        Thread thread;
        thread.start("modest", [&] { ran = true; });
        thread.join();
        // _exit leaves out the exit handlers inherited from the test runner. Status 1 means that
        // the function didn't run; 2 and 3 mean that the preparation failed.
        _exit(ran ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST(SetMonoProcessor, BindsAndReleases) {
    const auto allowed = [] {
        cpu_set_t cpus;
        sched_getaffinity(0, sizeof cpus, &cpus);
        return CPU_COUNT(&cpus);
    };
    const int before = allowed();
    SetMonoProcessor(true);
    EXPECT_EQ(allowed(), 1);
    EXPECT_EQ(processorsInUse(), 1);
    SetMonoProcessor(false);
    // May exceed the first count, since releasing also lifts a restriction that was there before
    // the test.
    EXPECT_GE(allowed(), before);
}
