/*
 * Exercises the real directory /var/velmora and real sockets, so it has to run as root and deletes
 * what that directory holds. `expectFolder` asks for the path and then checks both levels; the
 * tests first bring the directory into some bad state.
 */
#include "safe/host.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

const std::string FOLDER = "/var/velmora/tmp";

struct stat statusOf(const std::string& path) {
    struct stat status {};
    // `lstat` makes a symbolic link show up as a link, which then fails the check of the mode.
    EXPECT_EQ(lstat(path.c_str(), &status), 0);
    return status;
}

void expectFolder() {
    char buffer[64];
    ASSERT_EQ(GetVelmoraTempDirForCurrentUser(buffer, sizeof buffer), 0);
    EXPECT_EQ(buffer, FOLDER);
    for (const std::string& path : {std::string("/var/velmora"), FOLDER}) {
        const auto status = statusOf(path);
        EXPECT_EQ(status.st_mode, S_IFDIR | 0755u) << path;
        EXPECT_EQ(status.st_uid, 0u) << path;
        EXPECT_EQ(status.st_gid, 0u) << path;
    }
}

}  // namespace

TEST(TempDir, IsMadeForRoot) {
    fs::remove_all("/var/velmora");
    // This mask would strip the directories to 0700 if the mode were left to `mkdir`.
    umask(077);
    expectFolder();
    // `umask` returns the mask it replaces, so this line both shows that the call left it alone
    // and sets 022 for later tests.
    EXPECT_EQ(umask(022), 077u);
}

TEST(TempDir, IsPutRight) {
    expectFolder();
    ASSERT_EQ(chmod(FOLDER.c_str(), 0777), 0);
    ASSERT_EQ(chown(FOLDER.c_str(), 1000, 1000), 0);
    expectFolder();

    fs::remove(FOLDER);
    fs::create_directory_symlink("/tmp", FOLDER);
    // Had the repair followed the link, /tmp would have lost its own mode.
    const mode_t before = statusOf("/tmp").st_mode;
    expectFolder();
    EXPECT_EQ(statusOf("/tmp").st_mode, before);
}

TEST(TempDir, FitsTheBufferOrFails) {
    char buffer[64];
    EXPECT_EQ(GetVelmoraTempDir(1000, buffer, 5), 0);
    EXPECT_STREQ(buffer, "/tmp");
    // Each size is one byte short: 4 for "/tmp", and 16 for the 16 characters of `FOLDER`, which
    // leave no room for the null.
    const struct {
        uid_t user;
        char* buffer;
        size_t size;
        int error;
    } cases[] = {
        {1000, buffer, 4, ERANGE}, {0, buffer, FOLDER.size(), ERANGE}, {0, nullptr, 64, EFAULT}};
    for (const auto& c : cases) {
        EXPECT_EQ(GetVelmoraTempDir(c.user, c.buffer, c.size), -1);
        EXPECT_EQ(errno, c.error);
    }
}

TEST(PeerCredential, TellsWhoConnected) {
    int ends[2];
    // The group changes first, because user 1000 may not take another group. The way back runs in
    // reverse.
    ASSERT_EQ(setegid(1001), 0);
    ASSERT_EQ(seteuid(1000), 0);
    // The kernel records the credentials when it makes the pair, so they stay 1000 and 1001 after
    // the return to root.
    const int made = socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_EQ(setegid(0), 0);
    ASSERT_EQ(made, 0);

    uid_t user = 0;
    gid_t group = 0;
    EXPECT_EQ(get_peer_credential(ends[0], &user, &group), 0);
    EXPECT_EQ(user, 1000u);
    EXPECT_EQ(group, 1001u);
    EXPECT_EQ(get_peer_credential(-1, &user, &group), -1);
    close(ends[0]);
    close(ends[1]);
}
