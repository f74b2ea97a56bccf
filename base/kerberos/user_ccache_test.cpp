#include "base/kerberos/user_ccache.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"
#include "base/kerberos/test_kcm.h"
#include "base/kerberos/test_ticket.h"
#include "safe/replace_file.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using testing::MatchesRegex;
using testing::StartsWith;

constexpr uid_t ANN = 1000, BOB = 2000;
constexpr gid_t STAFF = 50;
const std::string FOLDER = "/tmp/caches";

class UserCCaches : public testing::Test {
protected:
    UserCCaches() { Props().loadText("quorad.krb5.ccache.dir: " + FOLDER + "\n"); }
    ~UserCCaches() override {
        fs::remove_all(FOLDER);
        for (const char* key : {"krb5.cache.type", "krb5.unique.cache.files"})
            Props().deleteProperty(key);
    }

    static void makeFolder(mode_t mode) {
        fs::remove_all(FOLDER);
        fs::create_directory(FOLDER);
        ASSERT_EQ(chmod(FOLDER.c_str(), mode), 0);
    }
    void store(const std::string& name, uid_t user = ANN, const Ticket& ticket = {}) {
        storeUserCredentials(context, name, {user, STAFF, "user"},
                             *makeCreds(context, principal, ticket));
    }
    // What the user's own tools say.
    static bool klist(uid_t user, const std::string& name) {
        return system(VS("setpriv --reuid=%u --clear-groups klist -s '%s'", user, name.c_str())
                          .c_str()) == 0;
    }

    const KerberosContext context;
    const KerberosPrincipal principal = parsePrincipal(context, "ann@CORP.TEST");
};

TEST_F(UserCCaches, HaveNames) {
    makeFolder(01777);
    TestKcm kcm;
    EXPECT_EQ(getCCacheNameForUid(ANN), "FILE:/tmp/caches/krb5cc_1000");
    const std::string file = makeUserCCacheName(context, ANN);
    EXPECT_THAT(file, MatchesRegex("FILE:/tmp/caches/krb5cc_vxq1000_......"));
    EXPECT_NE(makeUserCCacheName(context, ANN), file);
    EXPECT_TRUE(getOps(file).isVxqCCache(file));
    EXPECT_FALSE(getOps(CCacheType::file).isVxqCCache(getCCacheNameForUid(ANN)));

    Props().setProperty("krb5.cache.type", "KCM");
    EXPECT_EQ(getCCacheNameForUid(ANN), "KCM:1000");
    const std::string kept = makeUserCCacheName(context, ANN);
    EXPECT_THAT(kept, StartsWith("KCM:1000:"));
    EXPECT_EQ(kcm.caches().size(), 0u);
    EXPECT_TRUE(getOps(kept).isVxqCCache(kept));
    for (const char* name : {"KCM:1000", "KCM:1000:", "KCM::a"})
        EXPECT_FALSE(getOps(name).isVxqCCache(name)) << name;

    Props().setProperty("krb5.unique.cache.files", "false");
    EXPECT_EQ(makeUserCCacheName(context, ANN), "KCM:1000");
    EXPECT_THROW(getOps("KEYRING:persistent:1000"), BadDataException);
}

TEST_F(UserCCaches, AreKeptByTheDaemonOrInMemory) {
    TestKcm kcm;
    Props().setProperty("krb5.cache.type", "KCM");
    store("KCM:2000", BOB);
    store("KCM:1000");
    EXPECT_EQ(kcm.caches()["1000"].uid, ANN);
    EXPECT_EQ(kcm.caches()["1000"].gid, STAFF);
    EXPECT_EQ(findUserCCache(context, ANN, false), "KCM:1000");
    getOps("KCM:1000").cleanup(context, {"KCM:1000", 1000}, "ann");
    getOps("KCM:1000").cleanup(context, {"KCM:1000", 1000}, "ann");
    EXPECT_EQ(findUserCCache(context, ANN, false), "");
    EXPECT_EQ(findUserCCache(context, BOB, false), "KCM:2000");

    const std::string memory = getOps(CCacheType::memory).genUniqueName(context, ANN);
    store(memory);
    EXPECT_TRUE(hasValidTgt(context, memory));
    getOps(memory).cleanup(context, {memory, 1000}, "ann");
    EXPECT_FALSE(hasValidTgt(context, memory));
}

// Every user can put something there that a careless reader waits for, or takes for somebody
// else's.
TEST_F(UserCCaches, AreFoundAmongTraps) {
    makeFolder(01777);
    store("FILE:/tmp/caches/krb5cc_bob", BOB);
    store("FILE:/tmp/caches/krb5cc_expired", ANN, {.secondsLeft = -1});
    store("FILE:/tmp/caches/other_name");
    ASSERT_EQ(mkfifo("/tmp/caches/krb5cc_fifo", 0666), 0);
    ASSERT_EQ(lchown("/tmp/caches/krb5cc_fifo", ANN, STAFF), 0);
    fs::create_directory("/tmp/caches/krb5cc_folder");
    fs::create_symlink("krb5cc_bob", "/tmp/caches/krb5cc_link");
    ASSERT_EQ(lchown("/tmp/caches/krb5cc_link", ANN, STAFF), 0);
    writeFile("/tmp/caches/krb5cc_nonsense", "nonsense");
    ASSERT_EQ(chown("/tmp/caches/krb5cc_nonsense", ANN, STAFF), 0);
    EXPECT_EQ(findUserCCache(context, ANN, false), "");

    store("FILE:/tmp/caches/krb5cc_locked");
    const Descriptor file(open("/tmp/caches/krb5cc_locked", O_RDWR));
    struct flock lock {};
    lock.l_type = F_WRLCK;
    ASSERT_EQ(fcntl(file, F_OFD_SETLK, &lock), 0);
    EXPECT_EQ(findUserCCache(context, ANN, false), "FILE:/tmp/caches/krb5cc_locked");
    EXPECT_EQ(findUserCCache(context, BOB, false), "FILE:/tmp/caches/krb5cc_bob");

    fs::remove_all(FOLDER);
    EXPECT_EQ(findUserCCache(context, ANN, false), "");
}

TEST_F(UserCCaches, AreRememberedAsLongAsTheyAreTheUsers) {
    makeFolder(01777);
    store("FILE:/tmp/caches/krb5cc_a");
    EXPECT_EQ(getUserCCache(context, ANN), "FILE:/tmp/caches/krb5cc_a");
    for (char name = 'b'; name < 'f'; ++name) store(FOLDER + "/krb5cc_" + name);
    EXPECT_EQ(getUserCCache(context, ANN), "FILE:/tmp/caches/krb5cc_a");

    for (char name = 'c'; name < 'f'; ++name) fs::remove(FOLDER + "/krb5cc_" + name);
    ASSERT_EQ(chown("/tmp/caches/krb5cc_a", BOB, STAFF), 0);
    EXPECT_EQ(getUserCCache(context, ANN), "FILE:/tmp/caches/krb5cc_b");
}

TEST_F(UserCCaches, CanBeNamedByTheEnvironment) {
    makeFolder(01777);
    store("FILE:/tmp/caches/krb5cc_0", 0);
    store("/tmp/named", 0);
    const struct {
        const char *value, *found;
    } cases[] = {
        {"/tmp/named", "FILE:/tmp/named"},
        {"FILE:/tmp/named", "FILE:/tmp/named"},
        {"FILE:/tmp/none", "FILE:/tmp/caches/krb5cc_0"},
    };
    for (const auto& c : cases) {
        setenv("KRB5CCNAME", c.value, 1);
        EXPECT_EQ(findUserCCache(context, 0, true), c.found) << c.value;
        EXPECT_EQ(findUserCCache(context, 0, false), "FILE:/tmp/caches/krb5cc_0") << c.value;
        EXPECT_EQ(findUserCCache(context, ANN, true), "") << c.value;
    }
    unsetenv("KRB5CCNAME");
}

TEST_F(UserCCaches, GoOnlyWhereTheUserCouldPutThem) {
    makeFolder(0755);
    store("FILE:/tmp/caches/krb5cc_1000");
    EXPECT_TRUE(klist(ANN, "FILE:/tmp/caches/krb5cc_1000"));

    fs::create_directory("/tmp/home");
    ASSERT_EQ(chown("/tmp/home", ANN, STAFF), 0);
    store("FILE:/tmp/home/cache");
    EXPECT_TRUE(klist(ANN, "FILE:/tmp/home/cache"));
    fs::create_directory_symlink("/etc", "/tmp/home/link");
    EXPECT_THROW(store("FILE:/tmp/home/link/passwd"), BaseException);
    EXPECT_THROW(store("FILE:/tmp/home/link/new"), BaseException);
    EXPECT_FALSE(fs::exists("/etc/new"));
}

TEST_F(UserCCaches, StayAsTheyWereWhenTheDiskIsFull) {
    makeFolder(01777);
    ASSERT_EQ(mount("tmpfs", FOLDER.c_str(), "tmpfs", 0, "size=16k"), 0);
    store("FILE:/tmp/caches/krb5cc_1000");
    const std::string before = readFile("/tmp/caches/krb5cc_1000");
    std::ofstream("/tmp/caches/filler") << std::string(16 << 10, 'x');
    EXPECT_THROW(store("FILE:/tmp/caches/krb5cc_1000"), ZORVException);
    EXPECT_EQ(readFile("/tmp/caches/krb5cc_1000"), before);
    EXPECT_EQ(std::distance(fs::directory_iterator(FOLDER), fs::directory_iterator()), 2);
    umount(FOLDER.c_str());
}

// Puts links to `victim` in the place of the cache, for a moment, and of what is on its way there,
// until there is a file "stop".
[[noreturn]] void swapLinks(const std::string& victim, uid_t user) {
    if (setresuid(user, user, user) != 0) _exit(1);
    const std::string final = FOLDER + "/krb5cc_1000", link = FOLDER + "/link";
    std::error_code error;
    for (int round = 0; !fs::exists(FOLDER + "/stop"); ++round) {
        const std::string aside = FOLDER + "/aside" + std::to_string(round);
        fs::create_symlink(victim, link, error);
        for (const auto& entry : fs::directory_iterator(FOLDER, error)) {
            const std::string path = entry.path();
            if (!path.starts_with(final) || entry.is_symlink(error)) continue;
            if (path == final && round % 8 != 0) continue;
            if (rename(path.c_str(), aside.c_str()) != 0) continue;
            rename(link.c_str(), path.c_str());
            usleep(50);
            if (path == final) rename(aside.c_str(), path.c_str());
            break;
        }
    }
    _exit(0);
}

TEST_F(UserCCaches, AreSafeFromThoseWhoSwapLinks) {
    const std::string victim = "/etc/victim", name = "FILE:" + FOLDER + "/krb5cc_1000";
    const struct {
        mode_t folder;
        uid_t swapper;
        // Whether the swapper can take away what is stored.
        bool isHelpless;
    } cases[] = {{01777, BOB, true}, {01777, ANN, false}, {0777, BOB, false}};
    for (const auto& c : cases) {
        makeFolder(c.folder);
        writeFile(victim, "precious", 0644);
        fs::create_symlink(victim, FOLDER + "/krb5cc_1000");
        const pid_t swapper = fork();
        if (swapper == 0) swapLinks(victim, c.swapper);

        int stored = 0;
        for (int round = 0; round < 300; ++round) {
            try {
                store(name);
                ++stored;
            } catch (const ZORVException& e) {
                EXPECT_FALSE(c.isHelpless) << e.what();
            }
            if (c.isHelpless) {
                ASSERT_EQ(findUserCCache(context, ANN, false), name);
            }
        }
        std::ofstream(FOLDER + "/stop");
        int status = -1;
        ASSERT_EQ(waitpid(swapper, &status, 0), swapper);
        EXPECT_EQ(status, 0);
        EXPECT_GT(stored, 0);

        EXPECT_EQ(readFile(victim), "precious");
        const auto attributes = FileReplacement::attributesOf(victim, {});
        EXPECT_EQ(attributes.owner, 0u);
        EXPECT_EQ(attributes.mode, 0644u);
        EXPECT_EQ(findUserCCache(context, ANN, false), name);
        EXPECT_TRUE(klist(ANN, name));
        EXPECT_FALSE(klist(BOB, name));
    }
}

TEST_F(UserCCaches, AreNeverStoredOverOthersFiles) {
    makeFolder(01777);
    const std::string bobs = FOLDER + "/krb5cc_2000", roots = FOLDER + "/precious";
    store(bobs, BOB);
    writeFile(roots, "root's");
    for (const std::string& path : {bobs, roots}) {
        const std::string before = readFile(path);
        EXPECT_THROW(store(path, ANN), BaseException) << path;
        EXPECT_THROW(getOps(path).cleanup(context, {path, ANN}, "ann"), BaseException) << path;
        EXPECT_EQ(readFile(path), before);
    }
    // Bob can't keep Ann from having tickets by taking her name.
    store(getCCacheNameForUid(ANN), BOB);
    store(getCCacheNameForUid(ANN), ANN);
    EXPECT_TRUE(klist(ANN, getCCacheNameForUid(ANN)));
}

TEST_F(UserCCaches, AreReadWithoutWaitingForTheirOwnersOrFollowingThem) {
    makeFolder(01777);
    const std::string fifo = FOLDER + "/fifo", link = FOLDER + "/link", locked = FOLDER + "/locked";
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    store(FOLDER + "/roots", 0);
    fs::create_symlink("roots", link);
    for (const std::string& path : {fifo, link}) {
        EXPECT_FALSE(hasValidTgt(context, path)) << path;
        EXPECT_EQ(GetUPN(context, path), "") << path;
    }

    store(locked);
    const Descriptor owner(open(locked.c_str(), O_RDWR | O_CLOEXEC));
    struct flock whole {};
    whole.l_type = F_WRLCK;
    ASSERT_EQ(fcntl(owner, F_OFD_SETLK, &whole), 0);
    EXPECT_TRUE(hasValidTgt(context, locked));
    EXPECT_EQ(GetUPN(context, locked), "ann@CORP.TEST");
}

}  // namespace
}  // namespace zorv
