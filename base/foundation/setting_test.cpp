#include "base/foundation/setting.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <future>
#include <latch>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting_snapshot.h"
#include "safe/descriptor.h"

// Takes the system's place in this program, for a disk that is as slow as a test wants it. Once.
static std::function<void()> holdUpDisk;
extern "C" int fsync(int descriptor) {
    if (const auto hold = std::exchange(holdUpDisk, nullptr)) hold();
    return fdatasync(descriptor);
}

namespace zorv {
namespace {

using namespace std::string_view_literals;

const std::string DIRECTORY = "/var/velmorix/";
constexpr uid_t OTHER_USER = 12345;

class SettingTest : public testing::Test {
protected:
    SettingTest() {
        std::filesystem::remove_all(DIRECTORY);
        std::filesystem::create_directories(DIRECTORY);
        std::filesystem::create_directories("/etc/velmorix");
        configure("");
        clearSettingCache();
    }

    static void configure(const std::string& text) {
        writeFile("/etc/velmorix/velmorix.conf", text);
        Props(true);
    }

    // What an administrator or another process does behind our back.
    static void write(const std::string& name, const std::string& content, mode_t mode = 0644) {
        writeFile(DIRECTORY + "kset." + name, content, mode);
    }

    static std::string content(const std::string& name) {
        return readFile(DIRECTORY + "kset." + name);
    }

    // Runs a check as a user without rights, in a process of its own.
    static bool holdsForUser(uid_t user, const std::function<bool()>& check) {
        const pid_t child = fork();
        if (child == 0) {
            const bool fine = setgid(user) == 0 && setuid(user) == 0 && check();
            _exit(fine ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        return status == 0;
    }
};

TEST_F(SettingTest, KeepsValuesInFiles) {
    saveSetting("domain", " example.com\n", SettingAccess::open);
    saveSetting("key", "k", SettingAccess::secret);
    EXPECT_EQ(content("domain"), "example.com");
    struct stat status;
    ASSERT_EQ(stat("/var/velmorix/kset.domain", &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0644u);
    EXPECT_EQ(settingModTime("domain"), status.st_mtime);
    ASSERT_EQ(stat("/var/velmorix/kset.key", &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0600u);

    // Once read, a value stays for this process.
    clearSettingCache();
    EXPECT_EQ(loadSetting("domain"), "example.com");
    write("domain", "other.com\n");
    EXPECT_EQ(loadSetting("domain"), "example.com");
    EXPECT_EQ(loadSettingFileOnly("domain"), "other.com");
    // But what is to be saved is compared with the file.
    saveSetting("domain", "example.com", SettingAccess::open);
    EXPECT_EQ(content("domain"), "example.com");

    EXPECT_TRUE(settingExists("domain"));
    saveSetting("domain", "", SettingAccess::open);
    EXPECT_FALSE(settingExists("domain"));
    clearSettingCache();
    EXPECT_THROW(loadSetting("domain"), IOException);
    EXPECT_EQ(loadSettingWithDefault("domain", "none"), "none");
}

TEST_F(SettingTest, RefusesWhatNoFileMayHold) {
    const std::string longest(1024, 'x');
    saveSetting("site", longest, SettingAccess::open);
    write("site", longest);
    EXPECT_EQ(loadSettingFileOnly("site"), longest);
    EXPECT_THROW(saveSetting("site", longest + "x", SettingAccess::open), IOException);
    write("site", longest + "x");
    EXPECT_THROW(loadSettingFileOnly("site"), IOException);
    saveSetting("DC.example.com", std::string(5000, 'x'), SettingAccess::open);
    saveSetting("trusts", std::string(5000, 'x'), SettingAccess::open);

    EXPECT_THROW(saveSetting("site", "a\tb", SettingAccess::open), BadDataException);
    write("site", "a\rb");
    EXPECT_THROW(loadSettingFileOnly("site"), BadDataException);
    for (const std::string_view name : {""sv, "dc./../../etc/passwd"sv, "a\0b"sv}) {
        EXPECT_THROW(saveSetting(name, "x", SettingAccess::open), BadDataException);
        EXPECT_THROW(loadSettingFileOnly(name), BadDataException);
    }
}

TEST_F(SettingTest, TrustsFilesOfRootOnly) {
    write("site", "here", 0666);
    EXPECT_THROW(loadSettingFileOnly("site"), IOException);
    write("site", "here", 0644);
    EXPECT_EQ(loadSettingFileOnly("site"), "here");
    ASSERT_EQ(chown("/var/velmorix/kset.site", OTHER_USER, 0), 0);
    EXPECT_THROW(loadSettingFileOnly("site"), IOException);
    std::filesystem::remove("/var/velmorix/kset.site");
    ASSERT_EQ(mkfifo("/var/velmorix/kset.site", 0644), 0);
    EXPECT_THROW(loadSettingFileOnly("site"), IOException);
}

TEST_F(SettingTest, LetsTheConfigurationDecide) {
    write("domain", "file.com");
    write("host", "web1");
    configure("kset.Domain: conf.com\n");
    EXPECT_EQ(loadSetting("domain"), "conf.com");
    EXPECT_EQ(loadSettingFileOnly("domain"), "file.com");

    configure("kset.files.disabled: true\n");
    EXPECT_THROW(loadSetting("host"), IOException);
    saveSetting("host", "web2", SettingAccess::open);
    EXPECT_EQ(loadSetting("host"), "web2");
    EXPECT_EQ(content("host"), "web1");
}

TEST_F(SettingTest, ChangesTheDirectoryOfAJoinedHostAfterItsFirstLogLine) {
    write("domain", "example.com");
    write("host", "web1");
    configure("a: $JOINNAME\n");
    EXPECT_EQ(Props().getProperty("a"), "web1");

    const std::string other = "/var/other/data/";
    chgDataDir(other);
    createDataDir();
    EXPECT_EQ(getDataDir(), other);
    EXPECT_THROW(loadSetting("domain"), IOException);
    saveSetting("domain", "test.com", SettingAccess::open);
    EXPECT_EQ(readFile(other + "kset.domain"), "test.com");
    EXPECT_EQ(content("domain"), "example.com");
    EXPECT_THROW(chgDataDir(DIRECTORY), AlreadyException);
    EXPECT_EQ(getDataDir(), other);

    removeDataDir();
    EXPECT_FALSE(std::filesystem::exists(other));
    clearSettingCache();
    ASSERT_EQ(mkdir(other.c_str(), 0755), 0);
    ASSERT_EQ(chown(other.c_str(), OTHER_USER, 0), 0);
    EXPECT_THROW(createDataDir(), IOException);
    chgDataDir(DIRECTORY);
}

TEST_F(SettingTest, KnowsWhetherTheHostIsJoined) {
    EXPECT_FALSE(joined());
    saveSetting("domain", "example.com", SettingAccess::open);
    EXPECT_FALSE(joined());
    saveSetting("host", "web1", SettingAccess::open);
    EXPECT_TRUE(joined());
    writeFile("/var/velmorix/VXQ_TRELK_IN_PROGRESS", "");
    EXPECT_FALSE(joined());

    const auto missing = [] {
        try {
            checkJoinSettings();
        } catch (const IOException& exception) {
            return std::string(exception.what());
        }
        return std::string();
    };
    EXPECT_EQ(missing(), "Cannot find key sets of zone schema.");
    saveSetting("schema", "NULL_AUTO", SettingAccess::open);
    EXPECT_EQ(missing(), "Incorrect key sets of zone guid for auto zone.");
    saveSetting("zone", "00112233445566778899aabbccddeeff", SettingAccess::open);
    EXPECT_EQ(missing(), "");
    saveSetting("schema", "SFU_3_0", SettingAccess::open);
    EXPECT_EQ(missing(), "Cannot find key sets of zone name or zone guid.");
}

TEST_F(SettingTest, KeepsControllerListsOfOtherUsersApart) {
    write("dc.a", "dc1");
    write("dc.b", "dc2");
    write("domain", "example.com");
    const std::string own = "/tmp/velmorix-" + std::to_string(OTHER_USER);
    EXPECT_TRUE(holdsForUser(OTHER_USER, [] {
        saveSetting("domain", "evil.com", SettingAccess::open);
        saveSetting("dc.a", "evil", SettingAccess::open);
        const bool sees = loadSetting("domain") == "evil.com" && loadSetting("dc.a") == "evil";
        clearSettingCache();
        return sees && loadSetting("domain") == "example.com" && loadSetting("dc.a") == "evil" &&
               (clearSettingCache(), loadSetting("dc.a", false, true) == "dc1");
    }));
    EXPECT_TRUE(holdsForUser(OTHER_USER, [] {
        return loadSetting("dc.b") == "dc2" && settingExists("dc.b") && settingModTime("dc.b") > 0;
    }));
    EXPECT_EQ(readFile(own + "/kset.dc.a"), "evil");
    EXPECT_TRUE(holdsForUser(OTHER_USER, [] {
        ignoreUserLists();
        if (loadSetting("dc.a") != "dc1") return false;
        saveSetting("dc.a", "dc3", SettingAccess::open);
        return loadSetting("dc.a") == "dc3";
    }));
    EXPECT_EQ(readFile(own + "/kset.dc.a"), "evil");
    struct stat status;
    ASSERT_EQ(stat(own.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0700u);
    EXPECT_EQ(loadSetting("dc.a"), "dc1");

    // Somebody else has made the directory first.
    ASSERT_EQ(chmod(own.c_str(), 0777), 0);
    ASSERT_EQ(chown(own.c_str(), OTHER_USER + 1, 0), 0);
    EXPECT_TRUE(holdsForUser(OTHER_USER, [] {
        try {
            saveSetting("dc.a", "mine", SettingAccess::open);
            return false;
        } catch (const IOException&) {
            return loadSetting("dc.a") == "dc1";
        }
    }));
}

TEST_F(SettingTest, WritesLaterWhatAFullDiskRefused) {
    ASSERT_EQ(mount("tmpfs", DIRECTORY.c_str(), "tmpfs", 0, "size=16k,mode=755"), 0);
    write("site", "old");
    write("zone", "old");
    const std::string filler = DIRECTORY + "filler";
    const Descriptor file(open(filler.c_str(), O_WRONLY | O_CREAT, 0600));
    while (::write(file, "x", 1) > 0) {
    }

    EXPECT_THROW(saveSetting("site", "new", SettingAccess::open), IOException);
    EXPECT_EQ(loadSetting("site"), "old");
    for (const char* name : {"site", "zone", "host"})
        saveSetting(name, "new", SettingAccess::open, true);
    EXPECT_EQ(flushPendingSettings(), 3u);
    EXPECT_EQ(loadSetting("site"), "new");
    EXPECT_EQ(content("site"), "old");

    ASSERT_EQ(ftruncate(file, 0), 0);
    // Another process saves in the meantime. Its value is the later one.
    write("zone", "other");
    saveSetting("schema", "NULL", SettingAccess::open);
    EXPECT_EQ(flushPendingSettings(), 0u);
    EXPECT_EQ(content("site") + content("host") + content("zone"), "newnewother");
    EXPECT_EQ(loadSetting("zone"), "other");
    umount2(DIRECTORY.c_str(), MNT_DETACH);
}

TEST_F(SettingTest, BeginsWithAnEmptyThrowAwayDirectory) {
    const std::string directory = "/var/velmora/tmp/precreate/one/";
    std::filesystem::create_directories(directory);
    writeFile(directory + "kset.site", "old");
    chgDataDir(directory);
    createDataDir();
    EXPECT_THROW(loadSetting("site"), IOException);
    saveSetting("site", "new", SettingAccess::open);
    saveSetting("zone", "new", SettingAccess::open);
    EXPECT_EQ(readFile(directory + "kset.site"), "new");
    clearSettingCache();
    chgDataDir(DIRECTORY);
}

TEST_F(SettingTest, BringsSnapshotsBack) {
    const std::string copy = "/var/copy";
    std::filesystem::create_directories(copy);
    write("domain", " example.com\n");
    write("key", "k", 0600);
    write("dc.a", "dc1");
    writeFile(DIRECTORY + "kset.site.KSET.TEMP.abcdef", "her");
    KSetSnapshot snapshot(DIRECTORY);
    snapshot.loadFrom();
    write("host", "web1");
    KSetSnapshot::copyDcSettings(copy, DIRECTORY);
    KSetSnapshot::copyOne(copy, DIRECTORY, "host");
    KSetSnapshot::copyOne(copy, DIRECTORY, "none");
    EXPECT_EQ(readFile(copy + "/kset.dc.a") + readFile(copy + "/kset.host"), "dc1web1");
    EXPECT_FALSE(std::filesystem::exists(copy + "/kset.domain"));

    EXPECT_THROW(snapshot.saveTo("/var/nowhere"), NotFoundException);
    snapshot.saveTo(copy);
    EXPECT_EQ(readFile(copy + "/kset.domain"), " example.com\n");
    struct stat status;
    ASSERT_EQ(stat((copy + "/kset.key").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0600u);
    EXPECT_FALSE(std::filesystem::exists(copy + "/kset.host"));
    EXPECT_FALSE(std::filesystem::exists(copy + "/kset.site.KSET.TEMP.abcdef"));

    EXPECT_EQ(loadSetting("host"), "web1");
    snapshot.removeAll();
    EXPECT_THROW(loadSetting("host"), IOException);
}

TEST_F(SettingTest, ReadersDontWaitForTheDiskOfWriters) {
    write("site", "Here");
    std::latch writing(1), read(1);
    holdUpDisk = [&] {
        writing.count_down();
        read.wait();
    };
    const auto saved =
        std::async(std::launch::async, [] { saveSetting("site", "There", SettingAccess::open); });
    writing.wait();
    auto found = std::async(std::launch::async, [] {
        return loadSettingWithDefault("site", "") + loadSettingWithDefault("absent", "-");
    });
    EXPECT_EQ(found.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    read.count_down();
    EXPECT_EQ(found.get(), "Here-");
    saved.wait();
    EXPECT_EQ(loadSetting("site"), "There");
}

}  // namespace
}  // namespace zorv
