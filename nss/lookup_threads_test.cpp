// The module in a process that has threads, forks, cancels and ends as it likes.

#include <gmock/gmock.h>
#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <latch>
#include <thread>

#include "nss/module.h"
#include "nss/test_host.h"

namespace {

// The shell, or the status and the error.
std::string shellOf(const char* user) {
    passwd entry;
    char buffer[1024];
    int error;
    const nss_status status = _nss_velmorta_getpwnam_r(user, &entry, buffer, sizeof buffer, &error);
    if (status == NSS_STATUS_SUCCESS && error == 0) return entry.pw_shell;
    return std::to_string(status) + " " + std::to_string(error);
}

uid_t uidOf(uid_t uid) {
    passwd entry;
    char buffer[1024];
    int error;
    const nss_status status = _nss_velmorta_getpwuid_r(uid, &entry, buffer, sizeof buffer, &error);
    return status == NSS_STATUS_SUCCESS ? entry.pw_uid : 0;
}

class Guest : public testing::Test {
protected:
    void SetUp() override {
        makeAuditedHost();
        writeFile("/tmp/directory", "_UnixName=eve;_AuditLevel=1\n");
        setenv("STANDIN_DIRECTORY", "/tmp/directory", 1);
        std::filesystem::create_directory("/opt/velmora/lib");
        std::filesystem::copy(STANDIN_QUERN, "/opt/velmora/lib/libquern.so");
        configure("user.ignore: tom:no_audit");
        initializeLib();
    }
    void TearDown() override { EXPECT_TRUE(cleanupLib()); }
};

TEST_F(Guest, AnswersOnAllThreadsWhileOthersFork) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "a forked child can wait for ever for a lock of the sanitizer's allocator";
#endif
    const DaemonProcess daemon(withUsers());
    std::atomic<int> running = 8;
    // The C library can't load a library in a child that was forked while a thread was loading one.
    std::latch haveLoaded(8);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 10; ++round) {
                EXPECT_EQ(shellOf("eve"), "/bin/bash");
                EXPECT_EQ(shellOf("tom"), "/bin/bash");
                EXPECT_EQ(uidOf(10003), 10003u);
                if (round == 0) haveLoaded.count_down();
            }
            --running;
        });
    haveLoaded.wait();
    while (CAN_FORK_BESIDE_THREADS && running > 0) {
        const pid_t child = fork();
        if (child == 0) _exit(shellOf("tom") == "/bin/bash" && uidOf(10003) == 10003 ? 0 : 1);
        int status;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    for (std::thread& thread : threads) thread.join();
}

TEST_F(Guest, SurvivesWhatItsHostDoesMeanwhile) {
    const DaemonProcess daemon(withUsers({"--delay", "0.3"}));
    struct Progress {
        std::atomic<bool> hasAnswer = false;
        int cancelState = PTHREAD_CANCEL_DISABLE;
    } progress;
    pthread_t thread;
    pthread_create(
        &thread, nullptr,
        [](void* argument) -> void* {
            auto& progress = *static_cast<Progress*>(argument);
            progress.hasAnswer = shellOf("eve") == "/bin/bash";
            // Sanitizers don't follow threads that are unwound.
            pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &progress.cancelState);
            return nullptr;
        },
        &progress);
    while (daemon.requests().empty()) std::this_thread::yield();
    pthread_cancel(thread);
    EXPECT_FALSE(cleanupLib()) << "the process ends";
    pthread_join(thread, nullptr);
    EXPECT_TRUE(progress.hasAnswer);
    EXPECT_EQ(progress.cancelState, PTHREAD_CANCEL_ENABLE);
}

}  // namespace
