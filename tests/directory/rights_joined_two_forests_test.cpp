// Roles that are assigned to users and groups of another forest.

#include "base/agent/ageing.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/session_data.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/users/attribute_lists.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/store_editor.h"

namespace zorv::sam {
namespace {

using testing::Contains;

// In the other forest, olga has a role of her own, and otto one through the group "visitors".
class ForeignRights : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        olga = addForeignUser("olga");
        otto = addForeignUser("otto");
        visitors = addForeignGroup("visitors", "otto");
        // This gives both their foreign security principals.
        withAccounts("group('callers', LOCAL, '<SID=" + olga + ">', '<SID=" + visitors + ">')");
    }

    ~ForeignRights() override { stopAgent(); }

    static void edit(const std::string& script) {
        editZones("olga, visitors = '" + olga + "', '" + visitors + "'\n" + script);
    }
    static void assignInWeb() {
        edit(R"(
new_store("web")
right("web", "pam-ftp", "app=ftp")
task("web", "role-ftp", "sysrights=11", ["pam-ftp"])
assign("web", "user", "role-ftp", "ptype=u", [olga])
assign("web", "group", "role-ftp", "ptype=g", [visitors]))");
    }
    static ADObject userWithGroups(const std::string& sid) {
        const ADObject user = find(SID(sid), *getUserAttributes(), defaultOps);
        fetchGroups(user, defaultOps);
        return user;
    }

    static inline std::string olga, otto, visitors;
    ShiftedClock m_clock;
};

TEST_F(ForeignRights, AreLoadedAlsoWhileTheirForestIsDown) {
    assignInWeb();
    edit(
        R"(task("web", "role-idle", ""); assign("web", "nested", "role-idle", "ptype=g", ["callers"]))");
    startAgent("web");
    const ADObject users[] = {userWithGroups(olga), userWithGroups(otto)};
    EXPECT_TRUE(PamAppOk(users[0], "ftp"));
    EXPECT_TRUE(PamAppOk(users[1], "ftp"));

    stopController("DC3");
    edit(R"(remove(defined("user")); touch("web", "asg"))");
    const auto expectLoad = [&](const char* state) {
        m_clock.advance(std::chrono::seconds(10));
        EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed) << state;
        EXPECT_FALSE(PamAppOk(users[0], "ftp")) << state;
        EXPECT_TRUE(PamAppOk(users[1], "ftp")) << state;
    };
    expectLoad("groups cached");
    dcCache().flush(ZorvCache::Force::yes);
    // The group "callers" of our own domain, which has foreign members, was never read.
    edit(R"(touch("web", "asg"))");
    expectLoad("nothing cached");
    const ADObject caller("CN=caller,OU=Staff,DC=corp,DC=test");
    EXPECT_THROW(GetSysRights(caller), ZORVException) << "the caller's groups are unknown";

    goOnline();
    m_clock.advance(std::chrono::minutes(5));
    ageBindings();
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed) << "the members were missing";
    EXPECT_FALSE(GetSysRights(caller));
    m_clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(loadSamAndReload(), LoadResult::notNeeded);

    // Each search for missing members builds the whole file, and an outage may last for months.
    stopController("DC3");
    dcCache().flush(ZorvCache::Force::yes);
    int builds = 0;
    for (int i = 0; i < 60; ++i) {
        m_clock.advance(std::chrono::minutes(10));
        builds += loadSamAndReload() == LoadResult::installed;
    }
    EXPECT_GE(builds, 10);
    EXPECT_LE(builds, 14);
}

// The other forest's administrators can choose the GUIDs of new objects there, and the cache goes
// by these.
TEST_F(ForeignRights, AreNotThoseOfAnObjectOfOursWithTheSameGuid) {
    withAccounts("user('dora'); user('dirk'); group('dbas', GLOBAL, 'dora')");
    const std::string staff = ",OU=Staff,DC=corp,DC=test";
    const std::string gil = addForeignTwin("gil", "CN=dirk" + staff);
    addForeignTwin("raiders", "CN=dbas" + staff, "group");
    inDirectory(R"(sam.modify_ldif("""dn: CN=raiders,CN=Users,DC=other,DC=test
changetype: modify
add: member
member: CN=otto,CN=Users,DC=other,DC=test"""))",
                "DC3");
    edit(R"(
new_store("web")
right("web", "pam-ftp", "app=ftp")
task("web", "role-ftp", "sysrights=11", ["pam-ftp"])
assign("web", "user", "role-ftp", "ptype=u", ["dirk"])
assign("web", "group", "role-ftp", "ptype=g", ["dbas"]))");
    startAgent("web");
    dcCache().flush(ZorvCache::Force::yes);
    for (const char* name : {"gil", "raiders"})
        EXPECT_TRUE(isUsable(getBinding("other.test")
                                 ->fetch(VS("CN=%s,CN=Users,DC=other,DC=test", name),
                                         *getUserAndGroupAttributes(), defaultOps)));
    EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed);
    EXPECT_FALSE(PamAppOk(userWithGroups(otto), "ftp"));
    EXPECT_TRUE(PamAppOk(userWithGroups(sidOfAccount("dora")), "ftp"));

    goOffline();
    EXPECT_FALSE(PamAppOk(userWithGroups(gil), "ftp"));
}

TEST_F(ForeignRights, BehindAOneWayTrustGoBySid) {
    assignInWeb();
    edit(R"(
sam.add({"dn": "CN=olga,CN=Users," + zone_dn("web"), "objectClass": "serviceConnectionPoint",
         "displayName": "$ZorvUserVersion4",
         "keywords": ["uid:39100", "gid:40001", "login:olga", "home:/home/olga", "shell:/bin/sh",
                      "gecos:-", "parentLink:" + olga, "foreign:True", "upn:olga@other.test"]}))");
    makeTrustOneWay();
    startAgent("web");
    const Assignments found = GetAssignments(Roles::all);
    EXPECT_THAT(found.users, Contains("cn=" + lower(olga)));
    EXPECT_THAT(found.groups, Contains(visitors));

    SessionData listing;
    std::vector<std::string> names;
    for (ADObject user(nullptr); !(user = listing.nextItem(DSObjectType_User)).isNull();)
        names.push_back(user.getString("_UnixName"));
    EXPECT_THAT(names, Contains("olga"));
}

// A classic record doesn't say whether its members are users or groups.
TEST_F(ForeignRights, RestrictInAClassicZone) {
    edit(R"(
header = "27" + "FF" * 21 + "00" * 17
new_store("classic", header + "01")
right("classic", "pam-classic", header + "0003667470")
task("classic", "role-classic", header, ["pam-classic"])
assign("classic", "mixed", "role-classic", header, [olga, visitors]))");
    startAgent();
    const ADObject users[] = {userWithGroups(olga), userWithGroups(otto)};
    const auto expectRestriction = [&](const char* state) {
        EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed) << state;
        for (const ADObject& user : users) {
            EXPECT_TRUE(PamAppOk(user, "ftp")) << state << user.dn();
            EXPECT_FALSE(PamAppOk(user, "sshd")) << state << user.dn();
        }
    };
    expectRestriction("forest up: ");
    stopController("DC3");
    dcCache().flush(ZorvCache::Force::yes);
    expectRestriction("forest down: ");
}

}  // namespace
}  // namespace zorv::sam
