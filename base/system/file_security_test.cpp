/*
 * Builds a small tree under /srv with good and bad owners, modes and links, and compares what the
 * checks say of each path. The tree is made once for the suite and needs root, because files are
 * given to other accounts. Each directory must be new, or its assertion fails.
 */
#include "base/system/file_security.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/foundation/exception.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;

// The mode is set by `chmod`, since the umask could take bits away from a mode given at creation.
void makeDirectory(const std::string& path, uid_t owner, mode_t mode) {
    ASSERT_TRUE(fs::create_directory(path));
    ASSERT_EQ(chown(path.c_str(), owner, 0), 0);
    ASSERT_EQ(chmod(path.c_str(), mode), 0);
}

void makeFile(const std::string& path, uid_t owner, mode_t mode) {
    std::ofstream(path) << "#!/bin/sh\n";
    ASSERT_EQ(chown(path.c_str(), owner, 0), 0);
    ASSERT_EQ(chmod(path.c_str(), mode), 0);
}

// The path to use, or the reason against it.
std::string verdict(const std::string& path, int checks) {
    // Both outcomes become text, so one table can hold accepted paths next to refusals.
    try {
        return DoFileSecChk(path, checks);
    } catch (const FileSecurityException& refused) {
        return refused.what();
    }
}

class FileSecurity : public testing::Test {
protected:
    static void SetUpTestSuite() {
        makeDirectory("/srv/safe", 0, 0755);
        // Has the sticky bit, as /tmp usually does, and must be refused all the same.
        makeDirectory("/srv/open", 0, 01777);
        // Sound in itself; what is wrong is its parent, so a check of the last directory alone
        // would miss it.
        makeDirectory("/srv/open/inner", 0, 0755);
        makeDirectory("/srv/users", 1000, 0755);
        // The cases expect owner 4 to count as a system account and owner 5 not to.
        makeFile("/srv/safe/hook", 4, 0755);
        makeFile("/srv/safe/foreign", 5, 0755);
        // Writable by the group but not by others; the refusal has the same reason code, hence the
        // words "world writable" in the expected text.
        makeFile("/srv/safe/shared", 0, 0775);
        makeFile("/srv/safe/text", 0, 0644);
        makeFile("/srv/open/hook", 0, 0755);
        makeFile("/srv/open/inner/hook", 0, 0755);
        makeFile("/srv/users/hook", 0, 0755);
        // A relative target, which starts from the link's directory and not from the working
        // directory.
        fs::create_symlink("hook", "/srv/safe/link");
        fs::create_symlink("../safe/hook", "/srv/open/link");
        // Passes through the open directory and ends in the safe one: /srv/open/link, then
        // ../safe/hook.
        fs::create_symlink("/srv/open/link", "/srv/safe/roundabout");
        fs::create_symlink("/srv/open/hook", "/srv/safe/outside");
        // The link is in the middle of the path, so `lstat` on the whole path sees a regular file
        // and just the walk over the directories finds the fault.
        fs::create_symlink("/srv/open/inner", "/srv/safe/directory");
        fs::create_symlink("circle", "/srv/safe/circle");
    }
};

TEST_F(FileSecurity, SaysWhichPathToUse) {
    constexpr int ALL = MUST_BE_EXECUTABLE | CHECK_OWNER_AND_MODE | FOLLOW_SYMLINK;
    // `verdict` is either the path to use or the exception's whole message, which begins with the
    // path at fault.
    const struct {
        std::string path;
        int checks;
        std::string verdict;
    } cases[] = {
        {"/srv/safe/hook", ALL, "/srv/safe/hook"},
        {"/srv/safe/text", CHECK_OWNER_AND_MODE, "/srv/safe/text"},
        {"/srv/safe/foreign", MUST_BE_EXECUTABLE, "/srv/safe/foreign"},
        {"/srv/safe/link", ALL, "/srv/safe/link"},
        // Anybody could change the link, now or on the way behind it.
        {"/srv/open/link", ALL, "/srv/safe/hook"},
        {"/srv/safe/roundabout", ALL, "/srv/safe/hook"},

        {"", ALL, " has other security issues."},
        {"srv/safe/hook", ALL, "srv/safe/hook has other security issues."},
        {"/srv/safe/none", ALL, "/srv/safe/none does not exist."},
        {"/srv/safe/foreign", ALL, "/srv/safe/foreign is not root owned."},
        {"/srv/safe/shared", ALL, "/srv/safe/shared is world writable."},
        {"/srv/safe/text", ALL, "/srv/safe/text cannot be accessed (insufficient permission)."},
        {"/srv/safe", ALL, "/srv/safe is not a regular file."},
        {"/srv/safe/link", MUST_BE_EXECUTABLE, "/srv/safe/link is not a regular file."},
        {"/srv/safe/circle", ALL, "/srv/safe/circle is a symlink."},
        {"/srv/open/hook", ALL, "/srv/open is world writable."},
        {"/srv/open/inner/hook", ALL, "/srv/open is world writable."},
        {"/srv/safe/outside", ALL, "/srv/open is world writable."},
        {"/srv/safe/directory/hook", ALL, "/srv/open is world writable."},
        {"/srv/users/hook", ALL, "/srv/users is not root owned."},
    };
    for (const auto& c : cases) EXPECT_EQ(verdict(c.path, c.checks), c.verdict) << c.path;
}

TEST_F(FileSecurity, ResolvesDirectories) {
    // The walk skips ".", goes up to /srv, enters safe again, passes the double slash and follows
    // the link to hook.
    EXPECT_EQ(DoWorldWritableCheck("/srv/safe/./../safe//link"), "/srv/safe/hook");
    EXPECT_EQ(DoWorldWritableCheck("/srv/safe/"), "/srv/safe");
    // No component is left after the root, so the root is all that is checked.
    EXPECT_EQ(DoWorldWritableCheck("/"), "/");
    // The last component is judged as well when it is a directory.
    EXPECT_THROW(DoWorldWritableCheck("/srv/open"), FileSecurityException);
}

}  // namespace
}  // namespace zorv
