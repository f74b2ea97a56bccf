/*
 * Runs the disk and host name checks on a host that the tests rearrange. They mount small file
 * systems over /var, /opt and /tmp, set the host name and overwrite /etc/hosts, so they need root
 * and a host of their own. `resultsOf` gives the outcome of a check as text, with "|" between its
 * parts.
 */
#include "preflint/os_group.h"

#include <gmock/gmock.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>

#include "base/foundation/files.h"
#include "preflint/settings.h"
#include "preflint/test_results.h"

namespace preflint {
namespace {

using testing::ElementsAre;

// A file system of its own below a directory of the private host.
class SmallDisk final {
public:
    // `size` is the option text for tmpfs, such as "size=120m". Only the pointer to `path` is
    // kept, so it must outlive the object, as a literal does.
    SmallDisk(const char* path, const char* size) : m_path(path) {
        EXPECT_EQ(mount("tmpfs", path, "tmpfs", 0, size), 0) << path;
    }
    // A copy would unmount the same path a second time.
    SmallDisk(const SmallDisk&) = delete;
    SmallDisk& operator=(const SmallDisk&) = delete;
    ~SmallDisk() { umount(m_path); }

private:
    const char* const m_path;
};

TEST(OsGroup, TellsWhichDiskIsTooSmall) {
    const std::string title = "SPACECHK Check if there is enough disk space in /var /opt /tmp|";
    const SmallDisk var("/var", "size=120m");
    {
        const SmallDisk opt("/opt", "size=100m"), tmp("/tmp", "size=9m");
        // With the defaults, /var keeps 120 - 50 = 70 MB and /opt exactly 0, which passes. /tmp
        // has 9 - 10 = -1.
        EXPECT_THAT(resultsOf(checkDiskSpace),
                    ElementsAre(title + "Failed|Additional 1 MB required for directory /tmp .\n"));
        // Now /var has 120 - 130 = -10, while /opt and /tmp keep 1 and 8 MB.
        settings().checkSpace = "130:99:1";
        EXPECT_THAT(resultsOf(checkDiskSpace),
                    ElementsAre(title + "Failed|Additional 10 MB required for directory /var .\n"));
        // The 0 and "abc" fall back to 50 and 10, so /opt lacks 100 MB and /tmp again 1 MB.
        settings().checkSpace = "0:200:abc";
        EXPECT_THAT(resultsOf(checkDiskSpace),
                    ElementsAre(title + "Failed|Additional 100 MB required for directory /opt .\n"
                                        "|Additional 1 MB required for directory /tmp .\n"));
        // The settings are shared by the whole process, so the defaults must be restored for the
        // check below.
        settings().checkSpace = "";
    }
    // Directories on one disk share what is free there.
    for (const char* folder : {"/var/opt", "/var/tmp"}) std::filesystem::create_directory(folder);
    // A bind mount reports the device of its source, so all three directories count against /var:
    // 120 - (50 + 100 + 10) = -40.
    ASSERT_EQ(mount("/var/opt", "/opt", nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount("/var/tmp", "/tmp", nullptr, MS_BIND, nullptr), 0);
    EXPECT_THAT(
        resultsOf(checkDiskSpace),
        ElementsAre(title + "Failed|Additional 40 MB required for directory /var /opt /tmp .\n"));
    // No SmallDisk undoes these two mounts, and they would otherwise stay in place for later
    // tests.
    umount("/opt");
    umount("/tmp");
}

TEST(OsGroup, WarnsOfNamesThatNoDomainCanUse) {
    const struct {
        const char *name, *hosts;
        bool isFine;
    } cases[] = {
        {"localhost", "127.0.0.1 localhost\n", false},
        {"LocalHost.example.test", "127.0.0.1 localhost\n", false},
        {"host1", "127.0.0.1 localhost\n10.0.0.1 host1.LocalDomain host1\n", false},
        {"host1", "127.0.0.1 localhost\n10.0.0.1 host1.corp.test host1\n", true},
    };
    for (const auto& c : cases) {
        // The third case has a harmless short name and is caught only by the full name that
        // /etc/hosts gives it, so both the host name and the file are set for each case.
        ASSERT_EQ(sethostname(c.name, strlen(c.name)), 0);
        writeFile("/etc/hosts", c.hosts);
        EXPECT_THAT(
            resultsOf(checkHostName),
            ElementsAre(testing::StartsWith(std::string("HOSTNAME Verify hostname setting|") +
                                            (c.isFine ? "Pass" : "Warning|Computer name"))))
            << c.name << " " << c.hosts;
    }
}

}  // namespace
}  // namespace preflint
