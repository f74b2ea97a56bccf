#include "base/foundation/path.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/foundation/exception.h"

namespace zorv {
namespace {

class PathTest : public testing::Test {
protected:
    PathTest() {
        std::filesystem::remove_all(ROOT);
        std::filesystem::create_directories(ROOT);
        umask(077);
    }

    static struct stat statusOf(const std::string& path) {
        struct stat status {};
        EXPECT_EQ(lstat(path.c_str(), &status), 0) << path;
        return status;
    }

    // The class's message up to the path.
    template <class Exception>
    static std::string messageOf(auto action) {
        try {
            action();
        } catch (const Exception& exception) {
            return exception.what();
        }
        return "nothing thrown";
    }

    static inline const std::string ROOT = "/var/path_test";
};

TEST_F(PathTest, SplitsAndJoinsText) {
    const struct {
        std::string_view text, shown, windows;
    } cases[] = {
        {"/a/b/c", "/a/b/c", "/a\\b\\c"},
        {"a//b/", "a/b", "a\\b"},
        {"\\a\\b", "a/b", "a\\b"},
        {"/", "/", "/"},
        {"", "", ""},
        {"my dir/x", "my dir/x", "my dir\\x"},
        {"/a/", "/a", "/a"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Path(c.text).toString(), c.shown);
        EXPECT_EQ(Path(c.text).toWindowsString(), c.windows);
    }
    EXPECT_EQ(Path("my dir/x").toString('/', false), "my_dir/x");
    EXPECT_EQ(Path("/a/b", "c/d").toString(), "/a/b/c/d");
    EXPECT_EQ(Path("/a/", "c").toString(), "/a/c");
    EXPECT_EQ(messageOf<BadDataException>([] { Path("/a", "/b"); }), "Attempt to append root path");
    EXPECT_LT(Path("/a/b"), Path("/a/c"));
}

TEST_F(PathTest, MakesMissingDirectories) {
    Path::createDirectories(ROOT + "/p/q/r", 0751);
    for (const char* made : {"/p", "/p/q", "/p/q/r"})
        EXPECT_EQ(statusOf(ROOT + made).st_mode & 07777, 0751u) << made;
    EXPECT_EQ(messageOf<IOException>([] { Path::createDirectories(ROOT + "/p", 0700); }),
              "Cannot create directory " + ROOT + "/p: File exists");
    EXPECT_EQ(statusOf(ROOT + "/p").st_mode & 07777, 0751u);
    EXPECT_EQ(messageOf<BadDataException>([] { Path::createDirectories("one", 0700); }),
              "Empty path");

    Path::createOwnedDirectories(ROOT + "/o/q", 1000, 1001, 0600);
    for (const char* made : {"/o", "/o/q"}) {
        const struct stat status = statusOf(ROOT + made);
        EXPECT_EQ(status.st_mode & 07777, 0600u);
        EXPECT_EQ(status.st_uid, 1000u);
        EXPECT_EQ(status.st_gid, 1001u);
    }
    EXPECT_EQ(statusOf(ROOT).st_uid, 0u);
}

TEST_F(PathTest, RemovesTreesButFollowsNoLink) {
    Path::createDirectories(ROOT + "/tree/a/b", 0700);
    Path::createDirectories(ROOT + "/other", 0700);
    std::ofstream(ROOT + "/other/kept").flush();
    std::filesystem::create_symlink(ROOT + "/other", ROOT + "/tree/a/link");
    std::filesystem::create_symlink(ROOT + "/nowhere", ROOT + "/dangling");

    EXPECT_EQ(messageOf<IOException>([] { Path::remove(ROOT + "/tree"); }),
              "Cannot remove directory " + ROOT + "/tree: Directory not empty");
    Path::remove(ROOT + "/tree", true);
    Path::remove(ROOT + "/tree", true);
    Path::remove(ROOT + "/dangling");
    EXPECT_FALSE(std::filesystem::exists(ROOT + "/tree"));
    EXPECT_FALSE(std::filesystem::is_symlink(ROOT + "/dangling"));
    EXPECT_TRUE(std::filesystem::exists(ROOT + "/other/kept"));
    EXPECT_EQ(messageOf<BadDataException>([] { Path::remove(""); }), "Empty path");
}

TEST_F(PathTest, EntersDirectoriesDeeperThanTheSystemTakesAtOnce) {
    const std::string name(200, 'd');
    std::string deep = ROOT;
    ASSERT_EQ(chdir(ROOT.c_str()), 0);
    for (int i = 0; i < 25; ++i) {
        ASSERT_EQ(mkdir(name.c_str(), 0700), 0);
        ASSERT_EQ(chdir(name.c_str()), 0);
        deep += "/" + name;
    }
    Path::changeDirectory("/");
    Path::changeDirectory(deep);
    EXPECT_EQ(mkdir("here", 0700), 0);
    Path::changeDirectory("/");
    EXPECT_EQ(messageOf<IOException>([] { Path::changeDirectory("/nowhere"); }),
              "can't change current dir to /nowhere: No such file or directory");
}

TEST_F(PathTest, TellsFilesFromDirectories) {
    EXPECT_TRUE(Path::exists(ROOT));
    EXPECT_TRUE(Path::isDirectory(ROOT));
    EXPECT_FALSE(Path::exists(""));
    EXPECT_EQ(messageOf<NotFoundException>([] { Path::isDirectory("/nowhere"); }),
              "Cannot stat /nowhere: No such file or directory");
    EXPECT_EQ(messageOf<IOException>([] { Path::rename("/nowhere", "/x"); }),
              "Cannot rename /nowhere to /x: No such file or directory");
}

}  // namespace
}  // namespace zorv
