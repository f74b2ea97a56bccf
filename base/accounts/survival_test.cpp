// The account files beside failing disks, killed writers and the host's own tools.

#include <sys/mount.h>

#include <array>
#include <atomic>
#include <thread>

#include "base/accounts/test_accounts.h"
#include "base/dns/test_daemon.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using State = LocalAccountState;
using Contents = std::array<std::string, 4>;

const Contents OLD = {"root:x:0:0:::\nbo:x:502:100::/tmp:/bin/sh\ncy:x:503:100::/tmp:/bin/sh\n",
                      "root:R:::::::\nbo:B:::::::\ncy:C:::::::\n", "root:x:0:\n", "root:*::\n"};
const Contents NEW = {"root:x:0:0:::\nbo:x:502:100::/tmp:/bin/sh\nal:x:501:100::/tmp:/bin/sh\n",
                      "root:R:::::::\nbo:!B:::::::\nal:!:::::::\n", "root:x:0:\nops:x:600:\n",
                      "root:*::\nops:!::\n"};

Contents contents() {
    return {readFile(PASSWD_PATH), readFile(SHADOW_PATH), readFile(GROUP_PATH),
            readFile("/etc/gshadow")};
}

bool lockAndUpdate(const ZoneAccounts& zone) {
    AccountFileLockSet locks;
    return locks.acquireAll() &&
           !updateLocalFiles(LocalAccountFiles(LocalAccountFiles::Shadow::yes), zone, {}).failed;
}

bool updateOldToNew() {
    return lockAndUpdate({.users = {{"al", zoneUser("al", 501)},
                                    {"bo", zoneUser("bo", 502, State::disabled)},
                                    {"cy", zoneUser("cy", 503, State::removed)}},
                          .groups = {{"ops", {"ops", State::enabled, true, "600"}}},
                          .complete = true});
}

class Survival : public AccountFilesTest {
protected:
    // An event tells of nothing that isn't in its file, and the next run leaves no trace of the
    // last.
    void expectOldOrNewAndThenFinished() {
        const Contents found = contents();
        for (size_t i = 0; i < found.size(); ++i)
            EXPECT_THAT(found[i], testing::AnyOf(OLD[i], NEW[i]));
        const std::map<std::string, size_t> fileOfEvent = {
            {"100 al", 0}, {"300 cy", 0}, {"400 bo", 1}, {"1000 ops", 2}};
        for (const std::string& event : takeEvents()) {
            if (!fileOfEvent.contains(event)) continue;
            EXPECT_EQ(found[fileOfEvent.at(event)], NEW[fileOfEvent.at(event)]) << event;
        }
        EXPECT_TRUE(updateOldToNew());
        EXPECT_EQ(contents(), NEW);
        takeEvents();
        for (const auto& entry : fs::directory_iterator("/etc"))
            EXPECT_THAT(entry.path().string(),
                        testing::Not(testing::ContainsRegex("\\.temp\\.|[pg]tmp|group.lock")));
    }
};

// The writer that the next test starts as a process of its own.
TEST_F(Survival, DISABLED_Writer) { _exit(updateOldToNew() ? 0 : 1); }

TEST_F(Survival, EachStepMayFailOrBeTheLast) {
    const std::string writer =
        fs::read_symlink("/proc/self/exe").string() +
        " --gtest_also_run_disabled_tests --gtest_filter=*Writer >/dev/null 2>&1";
    for (const char* calls : {"write", "fsync", "renameat,renameat2", "link"}) {
        for (const char* fault : {"error=EIO", "signal=KILL"}) {
            int step = 0;
            for (bool struck = true; struck;) {
                SCOPED_TRACE(VS("%s %s %d", calls, fault, ++step));
                setFiles(OLD[0], OLD[1], OLD[2], OLD[3]);
                const std::string trace =
                    outputOf(VS("exec 2>/dev/null; strace -o /tmp/trace -e trace=%s -e "
                                "inject=%s:%s:when=%d %s; cat /tmp/trace",
                                calls, calls, fault, step, writer.c_str()));
                struck =
                    trace.find("INJECTED") != trace.npos || trace.find("SIGKILL") != trace.npos;
                expectOldOrNewAndThenFinished();
            }
            EXPECT_GT(step, 3) << calls;
        }
    }
}

TEST_F(Survival, TheDiskMayBeFull) {
    ASSERT_EQ(mount("none", "/etc", "tmpfs", 0, "size=256k"), 0);
    bool finished = false;
    int freePages = 0;
    for (; !finished && freePages < 20; ++freePages) {
        SCOPED_TRACE(freePages);
        for (const auto& entry : fs::directory_iterator("/etc")) fs::remove_all(entry);
        setFiles(OLD[0], OLD[1], OLD[2], OLD[3]);
        std::ofstream("/etc/filler") << std::string(256 * 1024, 'x');
        fs::resize_file("/etc/filler", fs::file_size("/etc/filler") - freePages * 4096);
        finished = updateOldToNew();
        fs::remove("/etc/filler");
        expectOldOrNewAndThenFinished();
    }
    EXPECT_TRUE(finished && freePages > 4);
    umount2("/etc", MNT_DETACH);
}

TEST_F(Survival, LocksOfOthersAreLeftAlone) {
    for (const std::string& content :
         {std::string("root:x:0:0:::\n"), std::string(), std::to_string(getppid())}) {
        std::ofstream("/etc/gtmp") << content;
        EXPECT_FALSE(AccountFileLockSet().acquireAll());
        EXPECT_EQ(readFile("/etc/gtmp"), content);
        EXPECT_FALSE(fs::exists("/etc/ptmp"));
    }
    fs::remove("/etc/gtmp");
    fs::create_symlink("/nowhere", "/etc/group.lock");
    EXPECT_FALSE(AccountFileLockSet().acquireAll());
    fs::remove("/etc/group.lock");

    fs::remove("/etc/.pwd.lock");
    EXPECT_TRUE(AccountFileLockSet().acquireAll());
    EXPECT_EQ(fs::status("/etc/.pwd.lock").permissions(), fs::perms(0600));
}

TEST_F(Survival, TheHostsToolsLoseNothing) {
    constexpr int USERS = 15;
    setFiles("root:x:0:0:::\n", "root:R:::::::\n", "root:x:0:\nusers:x:100:\n",
             "root:*::\nusers:!::\n");
    ZoneAccounts zone{.users = {{"al", zoneUser("al", 501)}}, .complete = true};
    ASSERT_TRUE(lockAndUpdate(zone));

    std::atomic<bool> toolsAreDone = false;
    const std::jthread tools([&] {
        for (int i = 0; i < USERS; ++i)
            outputOf(
                VS("useradd -l -M own%d && printf 'Secret.%d\\nSecret.%d\\n' | passwd own%d 2>&1 &&"
                   "usermod -p HASH%d al",
                   i, i, i, i, i));
        toolsAreDone = true;
    });
    int updates = 0;
    while (!toolsAreDone) {
        const std::string name = VS("zone%d", updates);
        zone.users[name] = zoneUser(name, 100000 + updates);
        zone.groups[name] = {name, State::enabled, true, std::to_string(100000 + updates)};
        updates += lockAndUpdate(zone);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ASSERT_TRUE(lockAndUpdate(zone));
    EXPECT_GT(updates, 0);

    const Contents found = contents();
    for (int i = 0; i < USERS; ++i) {
        EXPECT_THAT(found[0], testing::HasSubstr(VS("\nown%d:x:", i)));
        EXPECT_THAT(found[1], testing::HasSubstr(VS("\nown%d:$", i)));
        EXPECT_THAT(found[2], testing::HasSubstr(VS("\nown%d:x:", i)));
        EXPECT_THAT(found[3], testing::HasSubstr(VS("\nown%d:!:", i)));
    }
    EXPECT_THAT(found[1], testing::HasSubstr(VS("\nal:HASH%d:", USERS - 1)));
    EXPECT_EQ(std::ranges::count(found[0], '\n'), 1 + USERS + std::ssize(zone.users));
}

}  // namespace
}  // namespace zorv
