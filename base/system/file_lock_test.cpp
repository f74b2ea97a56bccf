/*
 * Tries the locks between real processes, because a lock belongs to a process and two descriptors
 * in one process would not conflict. The contenders are made with fork and answer by exit status,
 * since a failed expectation in a child would not reach the parent's test result.
 */
#include "base/system/file_lock.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace zorv {
namespace {

// Runs `act` in another process and returns what it returns.
template <class Act>
int elsewhere(Act act) {
    // The child leaves through `_exit`, so it neither goes on with the remaining tests nor flushes
    // output buffers copied from the parent.
    const pid_t child = fork();
    if (child == 0) _exit(act());
    int status = -1;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status);
}

TEST(FileLock, IsHeldByOneProcess) {
    const std::string path = "/tmp/accounts.lock";
    pid_t lock;
    const Descriptor descriptor = openAndLockFile(path, lock, 0640);
    ASSERT_GE(descriptor, 0);
    EXPECT_EQ(lock, 0);
    struct stat made;
    fstat(descriptor, &made);
    EXPECT_EQ(made.st_mode & 07777, 0640u);

    // Read before the fork: in the child, `getpid` would give the child's own id.
    const pid_t holder = getpid();
    const auto isRefused = [&] {
        pid_t other;
        // After the release the child gets the lock itself, so `other` is 0 and the answer is 0.
        return openAndLockFile(path, other) >= 0 && other == holder ? 1 : 0;
    };
    EXPECT_EQ(elsewhere(isRefused), 1);
    EXPECT_EQ(releaseWriteLock(descriptor), 0);
    EXPECT_EQ(elsewhere(isRefused), 0);
}

// Two processes take the lock in turn, and each finds the file as the other one left it.
TEST(FileLock, KeepsContendersApart) {
    const std::string path = "/tmp/counter.lock";
    constexpr int ROUNDS = 300;
    const auto count = [&] {
        pid_t lock;
        const Descriptor descriptor = openAndLockFile(path, lock);
        if (descriptor < 0) return 1;
        for (int round = 0; round < ROUNDS; ++round) {
            // Opening may already have taken the lock. The first probe then succeeds at once, as a
            // process doesn't conflict with its own lock.
            while ((lock = probeWriteLock(descriptor)) != 0) {
                if (lock < 0) return 1;
                sched_yield();
            }
            // In a new file `pread` reads 0 bytes and the count starts from this 0.
            int value = 0;
            if (pread(descriptor, &value, sizeof value, 0) < 0) return 1;
            // Yielding between read and write invites the other process in; without the lock,
            // increments would be lost and the total would stay below 600.
            sched_yield();
            ++value;
            if (pwrite(descriptor, &value, sizeof value, 0) != sizeof value) return 1;
            releaseWriteLock(descriptor);
        }
        return 0;
    };
    const pid_t other = fork();
    if (other == 0) _exit(count());
    EXPECT_EQ(count(), 0);
    int status;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    int total = 0;
    FILE* file = fopen(path.c_str(), "re");
    EXPECT_EQ(fread(&total, sizeof total, 1, file), 1u);
    fclose(file);
    EXPECT_EQ(total, 2 * ROUNDS);
}

TEST(FileLock, DoesNotFollowWhatStandsInItsPlace) {
    // The link's target doesn't exist, so a creating open that followed the link would make it.
    std::filesystem::create_symlink("/tmp/victim", "/tmp/link.lock");
    pid_t lock;
    const Descriptor descriptor = openAndLockFile("/tmp/link.lock", lock);
    EXPECT_GE(descriptor, 0);
    EXPECT_EQ(lock, 0);
    EXPECT_TRUE(
        std::filesystem::is_regular_file(std::filesystem::symlink_status("/tmp/link.lock")));
    EXPECT_FALSE(std::filesystem::exists("/tmp/victim"));
}

}  // namespace
}  // namespace zorv
