#include "base/kerberos/ccache_cleanup.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/context.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/test_kcm.h"
#include "base/kerberos/test_ticket.h"
#include "base/kerberos/user_ccache.h"
#include "base/system/active_users.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uid_t ANN = 1000, BOB = 2000, LOCAL = 3000;
const std::string FOLDER = "/tmp/caches";

// A process of the user.
class Presence final {
public:
    explicit Presence(uid_t user) : m_process(fork()) {
        if (m_process == 0) {
            if (setuid(user) == 0) pause();
            _exit(1);
        }
        while (!IsActiveUsername(user)) usleep(1000);
    }
    Presence(const Presence&) = delete;
    Presence& operator=(const Presence&) = delete;
    ~Presence() {
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }

private:
    const pid_t m_process;
};

class CCacheCleanup : public testing::Test {
protected:
    CCacheCleanup() {
        const auto makeUser = [](const char* name, uid_t uid) {
            ADObject user("CN=User,DC=corp,DC=test");
            user["_UnixName"] = name;
            user["_Uid"] = std::to_string(uid);
            return user;
        };
        findUserByUidSlot().fill([=](uid_t uid) {
            return std::optional(uid == ANN   ? makeUser("ann", ANN)
                                 : uid == BOB ? makeUser("bob", BOB)
                                              : ADObject(nullptr));
        });
        findUserSlot().fill([=](const std::string& name) {
            return std::optional(name == "ann"   ? makeUser("ann", ANN)
                                 : name == "bob" ? makeUser("bob", BOB)
                                                 : ADObject(nullptr));
        });
        clearUserAuthInfoSlot().fill(
            [this](const std::string& name, int) { forgotten.insert(name); });
    }
    ~CCacheCleanup() override {
        findUserByUidSlot().fill({});
        findUserSlot().fill({});
        clearUserAuthInfoSlot().fill({});
    }

    void configure(const std::string& settings) {
        Props().loadText("quorad.krb5.ccache.dir: " + FOLDER +
                         "\nkrb5.cache.clean: vxq\nkrb5.cache.clean.exclusion:\n"
                         "krb5.cache.clean.force.max: 0\nkrb5.unique.cache.files: true\n" +
                         settings);
    }
    void store(const std::string& name, uid_t user) {
        const KerberosPrincipal principal = parsePrincipal(context, "ann@CORP.TEST");
        const Ticket ticket{.authtime = wallSeconds() - 2 * 86400};
        storeUserCredentials(context, name, {user, user, "user"},
                             *makeCreds(context, principal, ticket));
    }
    void makeCaches() {
        fs::remove_all(FOLDER);
        fs::create_directory(FOLDER);
        store("FILE:/tmp/caches/krb5cc_1000", ANN);
        store("FILE:/tmp/caches/krb5cc_vxq1000_a", ANN);
        store("FILE:/tmp/caches/krb5cc_vxq2000_b", BOB);
        store("FILE:/tmp/caches/krb5cc_vxq3000_c", LOCAL);
        forgotten.clear();
    }
    static std::set<std::string> left() {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(FOLDER))
            names.insert(entry.path().filename().string().substr(7));
        return names;
    }

    const KerberosContext context;
    std::set<std::string> forgotten;
};

TEST_F(CCacheCleanup, FollowsTheConfiguration) {
    const std::set<std::string> all = {"1000", "vxq1000_a", "vxq2000_b", "vxq3000_c"};
    const struct {
        const char* settings;
        std::set<std::string> left, forgotten;
    } cases[] = {
        {"", {"1000", "vxq3000_c"}, {"ann", "bob"}},
        {"krb5.cache.clean: ALL", {"vxq3000_c"}, {"ann", "bob"}},
        {"krb5.cache.clean: Off", all, {}},
        {"krb5.cache.clean: some", all, {}},
        {"krb5.cache.clean.exclusion: Ann", {"1000", "vxq1000_a", "vxq3000_c"}, {"bob"}},
        {"krb5.cache.clean.exclusion: ann bob\nkrb5.cache.clean.force.max: 3", all, {}},
        {"krb5.cache.clean.exclusion: ann bob\nkrb5.cache.clean.force.max: 2",
         {"1000", "vxq3000_c"},
         {"ann", "bob"}},
    };
    for (const auto& c : cases) {
        configure(c.settings);
        makeCaches();
        cleanCCaches(context);
        EXPECT_EQ(left(), c.left) << c.settings;
        EXPECT_EQ(forgotten, c.forgotten) << c.settings;
    }
}

TEST_F(CCacheCleanup, SparesUsersWhoAreHere) {
    configure("krb5.cache.clean: all");
    makeCaches();
    const Presence ann(ANN);
    cleanCCaches(context);
    EXPECT_THAT(left(), ElementsAre("1000", "vxq1000_a", "vxq3000_c"));
    EXPECT_THAT(forgotten, ElementsAre("bob"));
}

TEST_F(CCacheCleanup, DeletesNothingWhenTheDirectoryIsOutOfReach) {
    configure("krb5.cache.clean: all\nkrb5.cache.clean.force.max: 1");
    makeCaches();
    findUserByUidSlot().fill({});
    cleanCCaches(context);
    EXPECT_EQ(left().size(), 4u);

    configure("krb5.cache.clean: all\nkrb5.cache.infinite.renewal.batch.groups: jobs@corp.test");
    cleanCCaches(context);
    EXPECT_THROW(clearCCache(context, "ann", "FILE:/tmp/caches/krb5cc_1000"), ZORVException);
    EXPECT_EQ(left().size(), 4u);
    EXPECT_THAT(forgotten, IsEmpty());
    Props().deleteProperty("krb5.cache.infinite.renewal.batch.groups");
}

TEST_F(CCacheCleanup, ReachesTheDaemonsCachesToo) {
    configure("krb5.cache.clean: all");
    fs::remove_all(FOLDER);
    TestKcm kcm;
    store("KCM:1000", ANN);
    store("KCM:3000", LOCAL);
    cleanCCaches(context);
    EXPECT_EQ(kcm.caches().size(), 1u);
    EXPECT_EQ(kcm.caches().begin()->first, "3000");
}

TEST_F(CCacheCleanup, ClearsOneCache) {
    const struct {
        const char* settings;
        std::string user;
        bool stays;
    } cases[] = {
        {"", "ann", false},
        {"krb5.cache.clean.exclusion: ANN", "ann", true},
        {"krb5.unique.cache.files: false", "ann", true},
        {"krb5.unique.cache.files: false", "bob", false},
    };
    const Presence ann(ANN);
    for (const auto& c : cases) {
        configure(c.settings);
        makeCaches();
        clearCCache(context, c.user, "");
        const std::string path = FOLDER + "/session";
        store(path, c.user == "ann" ? ANN : BOB);
        clearCCache(context, c.user, "FILE:" + path);
        EXPECT_EQ(fs::remove(path), c.stays) << c.settings << " " << c.user;
        EXPECT_EQ(left().size(), 4u);
    }
    configure("");
    writeFile("/etc/precious", "root's");
    EXPECT_THROW(clearCCache(context, "ann", "FILE:/etc/precious"), BaseException);
    EXPECT_TRUE(fs::exists("/etc/precious"));
    EXPECT_THROW(clearCCache(context, "bob", "DIR:/tmp/caches"), BadDataException);
}

}  // namespace
}  // namespace zorv
