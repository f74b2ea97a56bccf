// The authorization store, from the directory to the answers.

#include "base/rights/rights.h"

#include <sys/mount.h>

#include <filesystem>
#include <fstream>

#include "base/directory/find.h"
#include "base/dns/servers.h"
#include "base/dns/test_daemon.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/file_time.h"
#include "base/foundation/setting.h"
#include "base/logon/prevalidation.h"
#include "base/membership/user_groups.h"
#include "base/rights/build_lock.h"
#include "base/rights/computer_roles.h"
#include "base/rights/reload.h"
#include "base/rights/xr_cache.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "tests/agent_console/account_entries.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/search_hook.h"
#include "tests/directory/store_editor.h"

namespace zorv::sam {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr int64_t HOUR = 3600;
// 2030-01-07 00:00 UTC, which is the file time 135384480000000000.
constexpr int64_t MONDAY = 1893974400;
// With force alone, a load may still take what it needs from the object cache. Tests that must
// meet the directory's present state, such as a container that has just become unreadable, use
// this one.
constexpr LoadOptions FROM_AD{.force = true, .reloadFromAD = true};
constexpr char WEB[] = "CN=web,OU=Zones,DC=corp,DC=test";

// The role "office" applies on Mondays from 08:00 to 16:00. user0015 has its role on that Monday
// from 02:00 to 04:00; on the next day everybody gets the role "guest".
constexpr char STORES[] = R"(
new_store("europe"); new_store("web")
right("europe", "pam-ssh", "app=ssh*")
right("europe", "pam-su", "app=su")
right("europe", "pam-bad", "@99 app=*")
right("web", "pc-count", "@12 cmd=ls|wc -l|xrdorunas=root|xrdorunasgroup=adm")
task("europe", "role-ssh", "sysrights=11", ["pam-ssh", "pam-bad"])
task("europe", "role-bad", "sysrights=11|timebox=00", ["pam-ssh"])
task("europe", "role-guest", "sysrights=256|visible=false")
task("europe", "role-rescue", "sysrights=72|visible=false")
task("web", "role-office", "sysrights=3|timebox=0000000000FF" + "00" * 15, ["pam-su", "pc-count"])
group("inner", ["user0011"]); group("outer", ["inner"])
group("webhosts", ["host1$"]); group("dbhosts", [])
scope("web", "host1.corp.test"); scope("web", "host2.corp.test")
scope("europe", "web servers", "webhosts@corp.test"); scope("europe", "db", "dbhosts@corp.test")
scope("europe", "broken", "webhosts@corp.test|@")
assign("europe", "parent", "role-ssh", "ptype=u", ["user0010"])
assign("web", "nested", "role-ssh", "ptype=g", ["outer"])
assign("web", "here", "role-office", "ptype=u", ["user0012"], scope="host1.corp.test")
assign("web", "there", "role-ssh", "ptype=u", ["user0014"], scope="host2.corp.test")
assign("europe", "held", "role-ssh", "ptype=u", ["user0013"], scope="web servers")
assign("europe", "not held", "role-ssh", "ptype=u", ["user0014"], scope="db")
assign("web", "limited", "role-ssh", "ptype=u|start=135384552000000000|end=135384624000000000", ["user0015"])
assign("web", "a bad record", "role-ssh", "ptype=u|@0", ["user0014"])
assign("web", "a bad role", "role-bad", "ptype=u", ["user0014"])
assign("web", "everybody", "role-guest", "ptype=a|start=135385344000000000")
assign("web", "by name", "role-rescue", "ptype=#", local="daemon")
assign("web", "by uid", "role-rescue", "ptype=#", local="#2")
assign("web", "by group", "role-ssh", "ptype=%", local="%mail")
assign("web", "by a directory group's name", "role-ssh", "ptype=%", local="%staff")
assign("web", "a bad name", "role-ssh", "ptype=%", local="news")
)";

// The groups are fetched for the sake of later questions: their result is not used here, and the
// object returned is the one found before. Call it while the directory can be reached if the
// answers are needed after goOffline().
ADObject userWithGroups(const std::string& name) {
    const ADObject user = findUserByADName(name);
    fetchGroups(user, defaultOps);
    return user;
}

// The object has nothing but a DN, so the answer depends on what the rights file holds for that DN
// and not on a user lookup. It is fixed to OU=People: once a user has moved to OU=Staff, this asks
// about the place that was left.
bool mayUseSsh(const std::string& name) {
    return PamAppOk(ADObject("CN=" + name + ",OU=People,DC=corp,DC=test"), "sshd");
}

// Rows without the column are skipped, not returned as empty strings. A list of four roles and
// rights can therefore give a single entry for a column such as "xrdo_runas".
std::vector<std::string> rowsOf(const ADObjectList& list, const std::string& column = "name") {
    std::vector<std::string> rows;
    for (const ADObject& row : list)
        if (row.hasValue(column)) rows.push_back(row.getString(column));
    return rows;
}

// Asks a second process, which has no part in this one's memory. The command stands between single
// quotes and must not contain one; several commands are separated by newlines. The wrapper goes
// directly before the program, so that strace can start it. The final "true" gives the shell a
// successful end even if the console was killed.
std::string console(const std::string& command, const std::string& wrapper = "") {
    return outputOf("echo '" + command + "' | " + wrapper +
                    " $BUILD/tests/agent_console/agent_console 2>&1; true");
}

// Counts by prefix, since a file under construction may have more after "new" in its name. After a
// load that ended in an orderly way, whether well or badly, the tests expect zero; only a killed
// process leaves one behind.
size_t buildFileCount() {
    return std::ranges::count_if(fs::directory_iterator("/var/velmorix"), [](const auto& entry) {
        return entry.path().string().starts_with("/var/velmorix/xr.cache.new");
    });
}

// Each test edits the stores in the directory, loads them into the file at XR_CACHE_PATH and then
// puts questions to it. Many tests move the clock instead of waiting, so that cached data grows
// old at once.
class Rights : public SampleAgentTest {
protected:
    // MONDAY is a midnight in UTC and the expected cutoffs are counted from it in whole hours, so
    // the host's own time zone must not shift the hours of a role. tzset() makes the C library
    // take up the new value.
    Rights() {
        setenv("TZ", "UTC", 1);
        tzset();
    }
    // The agent stops first, so that none of its work is still searching while the hook is
    // emptied. The hook is not a member of the fixture: a function left in it would reach the next
    // test, perhaps with a reference to a local variable that is gone.
    ~Rights() override {
        stopAgent();
        searchHook.fill({});
    }

    // The stores must exist before the agent starts. The start may already have loaded them, in
    // which case the load here reports notNeeded; only a failure counts.
    void startInWeb() {
        editZones(STORES);
        startAgent("web");
        ASSERT_NE(loadSamAndReload(), LoadResult::failed);
    }
    // Takes user0010's only way to the role "ssh". The touch matters as much as the removal,
    // because a load compares the stores' change times to see whether it has work to do. Until
    // such a load succeeds, user0010 keeps the role, and the tests of failing loads use this to
    // tell old answers from new ones.
    static void revokeFromUser10() {
        editZones(R"(remove(defined("parent")); touch("europe", "asg"))");
    }

    ShiftedClock m_clock;
    // Given only a function, run() reports how many steps it took. Given a step and an action too,
    // it carries out the action when the function gets there, which lets a test break a load at a
    // chosen point.
    Tripwire m_tripwire;
};

// Users and groups are looked up first, and then the controller goes away. From there on the
// answers must come from what the host has kept, whatever time the clock shows.
TEST_F(Rights, AnswerAsTheStoresSay) {
    startInWeb();
    std::map<std::string, ADObject> users;
    for (int i = 10; i <= 15; ++i) users[VS("user%04d", i)] = userWithGroups(VS("user%04d", i));
    EXPECT_THAT(console("roles user0012\napp user0011 sshd\nroles daemon"),
                testing::AllOf(HasSubstr("command count/web ls|wc -l\n"), HasSubstr("allowed\n"),
                               HasSubstr("role rescue/europe rights 72\n")));
    goOffline();

    // The hour counts from MONDAY, so 25 is Tuesday 01:20. A cutoffHour of 24 is the start of the
    // role "guest", and 0 means that no change lies ahead. At 07:20, user0012 has no rights yet
    // but is visible through the coming role, with a cutoff at 8. At 01:20, user0014 has neither:
    // those assignments are for another host, for a computer role without this host, or have a bad
    // record or role.
    const struct {
        const char* user;
        int hour;
        SysRights rights;
        const char* application;
        int cutoffHour;
    } cases[] = {
        {"user0010", 1, {11, true}, "sshd", 24},    {"user0011", 1, {11, true}, "sshd", 24},
        {"user0012", 7, {0, true}, nullptr, 8},     {"user0012", 15, {3, true}, "su", 16},
        {"user0013", 1, {11, true}, "sshd", 24},    {"user0014", 1, {0, false}, nullptr, 24},
        {"user0014", 25, {256, false}, nullptr, 0}, {"user0015", 1, {0, true}, nullptr, 2},
        {"user0015", 3, {11, true}, "sshd", 4},     {"user0015", 5, {0, true}, nullptr, 24},
    };
    // The loop takes the clock to 2030. The true time is kept here and set again afterwards,
    // because the rest of the test depends on ordinary ages of cached data.
    const time_t now = wallSeconds();
    for (const auto& c : cases) {
        SCOPED_TRACE(VS("%s at %d:20", c.user, c.hour));
        // Twenty minutes past the hour keeps each case away from the moments when roles begin and
        // end. For user0015 and hour 3 this is 03:20, inside the span from 02:00 to 04:00.
        m_clock.setWall(MONDAY + c.hour * HOUR + 1200);
        const ADObject& user = users[c.user];
        EXPECT_EQ(GetSysRights(user), c.rights);
        // The expectation is derived from the rights alone, so a user whose rights are 0 counts as
        // sandboxed as well.
        EXPECT_EQ(IsSandBoxed(user), !(c.rights.rights & RIGHT_NORMAL_SHELL));
        EXPECT_EQ(NextCutoff(user), c.cutoffHour ? MONDAY + c.cutoffHour * HOUR : 0);
        // If the case names no application, all three must be refused. The null test has to come
        // first, since a string_view must not be compared with a null pointer.
        for (const std::string_view application : {"sshd", "su", "login"})
            EXPECT_EQ(PamAppOk(user, application), c.application && application == c.application);
    }
    m_clock.setWall(now);

    EXPECT_EQ(GetSysRights(LocalUser{"daemon", "1", "1"}), (SysRights{72, false}));
    // Two assignments add up: "#2" matches the uid and gives 72, "%mail" matches the group and
    // gives 11, and 72 | 11 is 75. One visible role is enough to make the sum visible, whereas
    // daemon has only the invisible "rescue".
    EXPECT_EQ(GetSysRights(LocalUser{"bin", "2", "8"}), (SysRights{75, true}));
    // An assignment does name "news", but as a group and without the percent sign, so it must not
    // count. The answer is then no value at all, which differs from rights of 0.
    EXPECT_EQ(GetSysRights(LocalUser{"news", "9", "50"}), std::nullopt);
    EXPECT_THAT(GetAlwaysPermitLoginRAs()->users, ElementsAre("daemon"));
    // Roles come before the rights they contain, each followed by the zone that defines it. The
    // prefixes "role-" and "pc-" are dropped while "pam-" stays. The user's role is from web,
    // although one of its rights is defined in europe.
    const ADObjectList office = GetRolesForUser(users["user0012"]);
    EXPECT_THAT(rowsOf(office),
                ElementsAre("office/web", "guest/europe", "pam-su/europe", "count/web"));
    EXPECT_THAT(rowsOf(office, "xrdo_runas"), ElementsAre("root:adm"));
    // The column is filled for an assignment that is made within a computer role; here it is
    // "held", which has the scope "web servers".
    EXPECT_THAT(rowsOf(GetRolesForUser(users["user0013"]), "computer_role"),
                ElementsAre("web servers"));
    EXPECT_THAT(PermoraInfo(), HasSubstr("\n    " + sidOfAccount("outer") + "\n"));
    // Without a list of groups, the cache's table of members answers.
    EXPECT_TRUE(PamAppOk(ADObject("CN=bob,OU=Staff,DC=corp,DC=test"), "login"));

    // A directory user's local groups are followed without a load, also after a restart offline.
    users["user0014"]["_UnixName"] = "fourteen";
    // The user joins the local group "mail", to which "%mail" gives the role "ssh". The Unix name
    // was set by hand above, because a local group lists its members by that name. No directory
    // assignment that applies to this host gives user0014 the role.
    outputOf("sed -i '/^mail:/s/$/fourteen/' /etc/group");
    restartAgent();
    EXPECT_TRUE(PamAppOk(users["user0014"], "sshd"));
    outputOf("sed -i 's/fourteen//' /etc/group");
    EXPECT_FALSE(PamAppOk(users["user0014"], "sshd"));
}

TEST_F(Rights, ComeAndGoWithTheirAssignments) {
    editZones(R"(
add("CN=eve,CN=Users," + zone_dn("web"), "serviceConnectionPoint", displayName="$ZorvUserVersion4",
    keywords=["parentLink:" + sam.schema_format_value("objectSid", sam.search(find("eve"))[0]["objectSid"][0]).decode(),
              "login:eve", "uid:32005", "gid:40001", "home:/home/eve", "shell:/bin/sh"]))");
    startInWeb();
    // Every change of the stores bears a time before that of the cache.
    const auto shellOfEveAfter = [&](const std::string& change) {
        // The change is continued on the same line by the touch, so it has to be a simple
        // statement of the script. "pass" leaves only the touch: a load that installs a file
        // without new rights.
        editZones(change + "; touch('web', 'asg')");
        EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
        m_clock.advance(std::chrono::seconds(10));
        // The lookup is forced, as a cached eve would still show the shell from before the change.
        // No assignment makes her invisible; an assignment that is not in force leaves her visible
        // with /bin/false.
        const ADObject eve = findUserByADName("eve", refreshOps | CacheOps::forced);
        return eve.attributeExists("_UnixName") ? eve.getString("_LoginShell") : "invisible";
    };
    EXPECT_EQ(loadSamAndReload(), LoadResult::notNeeded);
    EXPECT_EQ(shellOfEveAfter("pass"), "invisible");
    EXPECT_EQ(shellOfEveAfter("assign('web', 'eve login', 'role-ssh', 'ptype=u', ['eve'])"),
              "/bin/sh");
    // This end lies in June 2022. The assignment is still there but has run out, so eve stays
    // known to the system and merely loses her shell.
    EXPECT_EQ(shellOfEveAfter("replace(defined('eve login'), 'msDS-AzApplicationData', "
                              "'ptype=u|end=133000000000000000')"),
              "/bin/false");
    // A role that begins later gives the shell when it begins, not when the user expires.
    const int64_t start = unixTimeToFileTime(wallSeconds() + 600);
    EXPECT_EQ(shellOfEveAfter("replace(defined('eve login'), 'msDS-AzApplicationData', "
                              "'ptype=u|start=" +
                              std::to_string(start) + "')"),
              "/bin/false");
    awaitBackgroundWork();
    m_clock.advance(std::chrono::seconds(600));
    EXPECT_EQ(findUserByADName("eve").getString("_LoginShell"), "/bin/sh");
    EXPECT_EQ(shellOfEveAfter("remove(defined('eve login'))"), "invisible");

    // The host changes its computer roles without a change to any store.
    editZones(R"(replace(find("webhosts"), "member", []))");
    dcBinding()->disconnect();
    const ADObject role =
        SearchComputerRole(*dcBinding(), "CN=europe,OU=Zones,DC=corp,DC=test", "db");
    ASSERT_TRUE(isUsable(role));
    // The asterisk has to be taken as a name and not as a wildcard, so nothing is found.
    EXPECT_FALSE(isUsable(SearchComputerRole(*dcBinding(), WEB, "*")));
    ADBinding administrator({.domain = "CORP.TEST"}, "Administrator",
                            Shredder(getenv("DOMAIN_PASSWORD")));
    administrator.connect();
    // The host has left "webhosts" and now joins the computer role "db". The assignment "held"
    // thus stops applying here and "not held" begins to, so user0013 and user0014 change places.
    AddPrincipalToComputerRole(administrator, role, findComputerByName("host1$"));
    m_clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    // The load at the end of a pass uses the algorithm set in that pass, and the next pass checks
    // its answers. The first pass therefore checks the load before the loop, and the last
    // algorithm's result is checked after it.
    for (const char* algorithm : {"2", "1", "0"}) {
        configure(std::string("quorad.xr.load.computerrole.algorithm: ") + algorithm);
        EXPECT_FALSE(mayUseSsh("user0013")) << algorithm;
        EXPECT_TRUE(mayUseSsh("user0014")) << algorithm;
        EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed);
    }
    EXPECT_TRUE(mayUseSsh("user0014"));
}

// None of these changes shows in a store's change times.
TEST_F(Rights, FollowMovedUsersAndTheHostsOwnGroups) {
    startInWeb();
    const auto load = [&](LoadOptions options = {}) {
        m_clock.advance(std::chrono::seconds(10));
        return loadSamAndReload(options);
    };
    ASSERT_TRUE(mayUseSsh("user0010"));
    EXPECT_EQ(load(), LoadResult::notNeeded);
    ASSERT_TRUE(PamAppOk(findUserByADName("user0010"), "sshd"));
    editZones(R"(sam.rename(find("user0010"), "CN=user0010,OU=Staff,DC=corp,DC=test"))");
    // An outage may begin as soon as the new file is installed.
    const auto isFollowed = [] {
        return PamAppOk(ADObject("CN=user0010,OU=Staff,DC=corp,DC=test"), "sshd");
    };
    // Searches succeed until the installed file knows the user at the new DN, and fail from then
    // on. Whatever the load still has to do, such as correcting the cached user, must not need the
    // directory any more.
    visibilityHook.fill([&](LDAP*, std::string_view, int, std::string&) {
        return isFollowed() ? LDAP_UNAVAILABLE : LDAP_SUCCESS;
    });
    EXPECT_EQ(load(), LoadResult::installed);
    visibilityHook.fill({});
    EXPECT_TRUE(isFollowed());
    EXPECT_TRUE(PamAppOk(findUserByADName("user0010", cacheOnlyOps), "sshd"))
        << "the cached user still has the former DN";
    EXPECT_FALSE(mayUseSsh("user0010")) << "a namesake at the former DN would get the role";
    // The move has been dealt with once; if it were noticed again, each load would build the file
    // anew.
    EXPECT_EQ(load(), LoadResult::notNeeded);

    // While the host is in an unrelated group, one of its computer roles is deleted.
    ASSERT_TRUE(mayUseSsh("user0013"));
    editZones(R"(group("patching", ["host1$"]))");
    load({.force = true});
    editZones(R"(remove(defined("web servers")); touch("europe", "asg"))");
    EXPECT_EQ(load(), LoadResult::installed);
    EXPECT_FALSE(mayUseSsh("user0013"));
    // This puts the host back into the groups it had before "web servers" was deleted. A load that
    // took up an answer kept from that time would give user0013 the role again.
    editZones(R"(remove(find("patching")))");
    load();
    load({.force = true});
    EXPECT_FALSE(mayUseSsh("user0013")) << "an old answer has brought the role back";
    // The accounts are shared with tests that expect them in OU=People, so the user is moved back.
    editZones(R"(sam.rename(find("user0010"), "CN=user0010,OU=People,DC=corp,DC=test"))");
}

TEST_F(Rights, GoWithADeletedAccountAndComeBackWithTheRestoredOne) {
    editZones(STORES + std::string(R"(
add("CN=kim,OU=People,DC=corp,DC=test", "user", sAMAccountName="kim")
group("crew", ["user0016"])
assign("web", "of kim", "role-ssh", "ptype=u", ["kim"])
assign("web", "of the crew", "role-ssh", "ptype=g", ["crew"]))"));
    startAgent("web");
    ASSERT_TRUE(mayUseSsh("kim"));
    ASSERT_TRUE(PamAppOk(userWithGroups("user0016"), "sshd"));
    // The second load must find nothing to do. Otherwise a deletion or restoration, once seen,
    // would cause a build at every load.
    const auto loadAfter = [&](const std::string& change) {
        editZones(change);
        m_clock.advance(std::chrono::seconds(10));
        EXPECT_EQ(loadSamAndReload(), LoadResult::installed) << change;
        EXPECT_EQ(loadSamAndReload(), LoadResult::notNeeded) << change;
    };
    // Until the next load, the file still has the leaver's role.
    editZones(R"(
sam.delete(find("kim"))
add("CN=kim,OU=People,DC=corp,DC=test", "user", sAMAccountName="newcomer"))");
    // The newcomer has the leaver's DN but is another account. The file still grants the role to
    // that DN, so the refusal has to rest on the account's identity.
    EXPECT_FALSE(PamAppOk(findUserByADName("newcomer"), "sshd"));
    loadAfter(R"(sam.delete(find("newcomer")))");
    EXPECT_FALSE(mayUseSsh("kim")) << "a newcomer of that name would get the role";
    editZones(R"(sam.delete(find("crew")))");
    // As long as the assignments don't change, the cached ones still name the group. It is
    // remembered once, or there would soon be no room for kim.
    for (int builds = 0; builds < 3; ++builds)
        EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed);
    // The two are kim and the crew, after three builds that each met the deleted crew again. The
    // newcomer had no assignment and is not among them.
    EXPECT_EQ(cachedMarkerObject()["_deletedUsers"].size(), 2u);
    loadAfter(R"(touch("web", "asg"))");
    EXPECT_FALSE(PamAppOk(userWithGroups("user0016"), "sshd"));
    // With its recycle bin, a domain restores the links too.
    const std::string restore = R"py(
def restore(name, assignment):
    deleted = sam.search(expression=f"(sAMAccountName={name})", controls=["show_deleted:1"])[0].dn
    sam.modify_ldif(f"dn: {deleted}\nchangetype: modify\ndelete: isDeleted\n-\n"
                    f"replace: distinguishedName\ndistinguishedName: CN={name},OU=People,DC=corp,DC=test",
                    ["show_deleted:1"])
    replace(defined(assignment), "msDS-MembersForAzRole", find(name))
)py";
    loadAfter(restore + R"(restore("kim", "of kim"))");
    EXPECT_TRUE(mayUseSsh("kim"));
    loadAfter(restore + R"(restore("crew", "of the crew")
replace(find("crew"), "member", find("user0016")))");
    EXPECT_TRUE(PamAppOk(userWithGroups("user0016"), "sshd"));
    // An account that is made anew has the role as soon as it is loaded.
    ASSERT_TRUE(PamAppOk(findUserByADName("kim"), "sshd"));
    loadAfter(R"(
sam.delete(find("kim"))
add("CN=kim,OU=People,DC=corp,DC=test", "user", sAMAccountName="kim")
replace(defined("of kim"), "msDS-MembersForAzRole", find("kim")))");
    EXPECT_TRUE(PamAppOk(findUserByADName("kim"), "sshd")) << "the former account is cached";
    editZones(R"(remove(find("kim")); remove(find("crew")))");
}

// Nobody lists the users on this host.
TEST_F(Rights, OfANewMemberAreKnownToThePrevalidation) {
    editZones(R"(
sam.newuser("jo", "Sample.pass1", userou="OU=Staff")
sid = sam.schema_format_value("objectSid", sam.search(find("jo"), 0)[0]["objectSid"][0])
add("CN=jo,CN=Users," + zone_dn("web"), "serviceConnectionPoint", displayName="$ZorvUserVersion4",
    keywords=["parentLink:" + sid.decode(), "login:jo", "uid:30017", "gid:40001", "home:/home/jo",
              "shell:/bin/sh"])
new_store("europe"); new_store("web")
task("europe", "role-ssh", "sysrights=11")
group("crew", ["ann"])
assign("web", "of the crew", "role-ssh", "ptype=g", ["crew"]))");
    configure("quorad.prevalidate.allow.groups: all@zone");
    startAgent("web");
    updateUserServiceTickets();
    // Without a role jo is not prevalidated, and a lookup confined to the cache shows it. A normal
    // lookup would fetch jo and spoil the check at the end.
    EXPECT_FALSE(isUsable(findUserByADName("jo", cacheOnlyOps)));
    editZones(R"(replace(find("crew"), "member", [find("ann"), find("jo")]))");
    // Only the group's member list has changed and no store was touched, so the change times say
    // nothing. Eight hours make the known members old enough to be read again by the next update.
    m_clock.advance(std::chrono::hours(8));
    updateUserServiceTickets();
    EXPECT_TRUE(isUsable(findUserByADName("jo", cacheOnlyOps)));
    editZones(R"(remove(find("jo")); remove(find("crew")))");
}

TEST_F(Rights, StayWithAMovedUserWhoIsLookedUpBeforeTheNextLoad) {
    // One account gets two profiles in the zone, "ten" with uid 30010 and "second" with uid 30011.
    // Both have to survive the account's moves.
    editZones(R"(
sid = sam.schema_format_value("objectSid", sam.search(find("user0010"), 0)[0]["objectSid"][0])
for number, (name, *further) in enumerate([["ten"], ["second", "altGuid:" + "1" * 32]]):
    add(f"CN={name}@corp.test,CN=Users," + zone_dn("web"), "serviceConnectionPoint",
        displayName="$ZorvUserVersion4",
        keywords=["parentLink:" + sid.decode(), "login:" + name, f"uid:{30010 + number}",
                  "gid:40001", "home:/home/ten", "shell:/bin/sh", *further]))");
    startInWeb();
    const auto isFound = [] {
        return !passwdEntryByName("user0010").empty() && !passwdEntryByName("second").empty();
    };
    ASSERT_TRUE(isFound());
    // The user goes to OU=Staff and back. Two hours make the cached entries stale, so the first
    // lookup meets the new DN while the rights file still has the old one. The second check
    // follows the background work, which may have replaced the entries or the file.
    for (const char* unit : {"Staff", "People"}) {
        editZones(VS(R"(sam.rename(find("user0010"), "CN=user0010,OU=%s,DC=corp,DC=test"))", unit));
        m_clock.advance(std::chrono::hours(2));
        EXPECT_TRUE(isFound()) << unit;
        awaitBackgroundWork();
        EXPECT_TRUE(isFound()) << unit;
    }

    // A leaver's Unix name goes to somebody else, who must keep it when the leaver is moved.
    editZones(R"(
sids = [sam.schema_format_value("objectSid", sam.search(find(name), 0)[0]["objectSid"][0]).decode()
        for name in ("user0010", "user0011")]
profile = defined("ten@corp.test")
replace(profile, "keywords",
        [str(each).replace(*sids) for each in sam.search(profile, 0)[0]["keywords"]])
sam.rename(find("user0010"), "CN=user0010,OU=Staff,DC=corp,DC=test"))");
    ASSERT_EQ(findUserByADName("user0011").getString("_UnixName"), "ten");
    m_clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    EXPECT_EQ(findUserByUnixName("ten").getString("sAMAccountName"), "user0011");
    // The leaver is still cached under the new DN, as a separate object. Correcting DNs after the
    // move must not mix this entry with that of user0011, who now owns the name "ten".
    EXPECT_EQ(find("CN=user0010,OU=Staff,DC=corp,DC=test", *getUserAttributes(), cacheOnlyOps)
                  .getString("sAMAccountName"),
              "user0010");
    editZones(R"(remove(defined("ten@corp.test")); remove(defined("second@corp.test"))
sam.rename(find("user0010"), "CN=user0010,OU=People,DC=corp,DC=test"))");
}

TEST_F(Rights, AreTheSameFromTheObjectCache) {
    startInWeb();
    // Even a load from the directory takes all but the first 500 assignments from the object cache.
    // The controller chooses their order, so there are many long ones.
    editZones(R"(
role, people = defined("role-ssh"), "CN=user%04d,OU=People,DC=corp,DC=test"
for number in range(520):
    add(f"CN=team{number},{part_dn('Role', 'web')}", "msDS-AzRole", msDS_AzApplicationData="ptype=u",
        msDS_TasksForAzRole=role,
        msDS_MembersForAzRole=[people % (101 + number + i) for i in range(3 if number % 4 == 0 else 0)])
remove(part_dn("Role", "europe", "web servers"))
touch("web", "asg"); touch("europe", "asg"))");
    std::atomic<int> requests = 0;
    // Values arrive at most two at a time, so the third member of each long assignment has to be
    // asked for separately. If that were left out, only 260 users would be allowed.
    answerInRanges("msDS-MembersForAzRole", 2, requests);
    const auto expectCurrentAnswers = [](const char* source) {
        EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed) << source;
        int allowed = 0;
        for (int i = 101; i <= 620; ++i) allowed += mayUseSsh(VS("user%04d", i));
        EXPECT_EQ(allowed, 130 * 3) << source;
        EXPECT_FALSE(mayUseSsh("user0013")) << source;
    };

    // The first load meets the changed stores; the second finds them unchanged and can use what
    // the first has kept. Both must give the same answers, and the deleted computer role must stay
    // gone for user0013.
    expectCurrentAnswers("directory");
    expectCurrentAnswers("object cache");
    // The hook counts in a local variable of this test, so it is emptied before that variable
    // goes.
    searchHook.fill({});
}

TEST_F(Rights, FollowAParentZoneOrItsRoleToANewName) {
    startInWeb();
    const auto expectSshAfter = [&](const std::string& change) {
        editZones(change);
        m_clock.advance(std::chrono::seconds(10));
        EXPECT_EQ(loadSamAndReload(), LoadResult::installed) << change;
        EXPECT_TRUE(mayUseSsh("user0010")) << change;
        // This assignment is in the joined zone, whose store has not changed.
        EXPECT_TRUE(PamAppOk(userWithGroups("user0011"), "sshd")) << change;
    };
    // The joined zone refers to its parent, and its assignment "nested" to a role defined there.
    // Both references must lead to the new name. The second rename restores "europe", which the
    // third change and other tests address.
    expectSshAfter(R"(sam.rename(zone_dn("europe"), zone_dn("emea")))");
    expectSshAfter(R"(sam.rename(zone_dn("emea"), zone_dn("europe")))");
    expectSshAfter(R"(sam.rename(defined("role-ssh"), "CN=role-login," + part_dn("Task", "europe"))
touch("europe", "role"))");
}

TEST_F(Rights, StayWhileAParentZoneCannotBeRead) {
    startInWeb();
    // Replaces the zone's whole access list. The refusal stands before the entries that allow
    // reading and is not inherited, so it concerns only the zone object. An empty denial restores
    // the readable state. Two hours then make cached answers too old to hide the change.
    const auto protectEurope = [&](const std::string& denial) {
        applyLdif(
            "dn: CN=europe,OU=Zones,DC=corp,DC=test\nchangetype: modify\n"
            "replace: nTSecurityDescriptor\nnTSecurityDescriptor: D:" +
            denial + "(A;CI;GA;;;SY)(A;CI;GR;;;AU)");
        m_clock.advance(std::chrono::hours(2));
    };
    protectEurope("(D;;RPLCLORC;;;" + loadSetting("hostsid") + ")");
    // A file without europe's roles would take rights from users such as user0010. The load has to
    // fail as a whole and leave the installed file in place.
    EXPECT_EQ(loadSamAndReload(), LoadResult::failed);
    EXPECT_TRUE(mayUseSsh("user0010"));

    // Without a cache there is nothing to lose, and the nearer zones' roles are better than none.
    DeleteCache();
    EXPECT_TRUE(GetSysRights(userWithGroups("user0012")));
    EXPECT_FALSE(mayUseSsh("user0010"));
    // The file was built from the joined zone alone. The mark tells callers that an absent role
    // proves nothing.
    EXPECT_TRUE(GetAssignmentsForLocal(Roles::all).mayBeIncomplete);

    protectEurope("");
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    EXPECT_TRUE(mayUseSsh("user0010"));
}

TEST_F(Rights, StayWhileTheirContainersMayNotBeRead) {
    startInWeb();
    const auto deny = [&](const char* part, const std::string& rights) {
        const std::string denial =
            rights.empty() ? "" : "(D;;" + rights + ";;;" + loadSetting("hostsid") + ")";
        applyLdif(
            VS("dn: CN=Az%sObjectContainer-SystemAuthorization,CN=SystemAuthorization,"
               "CN=Authorization,%s\nchangetype: modify\nreplace: nTSecurityDescriptor\n"
               "nTSecurityDescriptor: D:%s(A;CI;GA;;;SY)(A;CI;GR;;;AU)",
               part, WEB, denial.c_str()));
    };
    // user0011 has the role through the assignment "nested", which lies in web's Role container,
    // while the role itself is defined in europe. The answer thus shows whether web's assignments
    // were read.
    const auto isInWebsRole = [] { return PamAppOk(userWithGroups("user0011"), "sshd"); };
    for (const char* part : {"Role", "Task"}) {
        deny(part, "RPLCLORC");
        EXPECT_EQ(loadSamAndReload(FROM_AD), LoadResult::failed) << part;
        // The result is not checked, because this load may be served from the object cache. What
        // matters is that the refused read did not leave an empty list there.
        loadSamAndReload({.force = true});
        EXPECT_TRUE(isInWebsRole()) << part << ": the empty answer was cached";
        deny(part, "");
        EXPECT_EQ(loadSamAndReload(FROM_AD), LoadResult::installed) << part;
    }

    // Without a file there is nothing to lose, and the other containers' roles are better than
    // none.
    deny("Role", "RPLCLORC");
    DeleteCache();
    EXPECT_EQ(loadSamAndReload(FROM_AD), LoadResult::installed);
    EXPECT_TRUE(mayUseSsh("user0010"));
    EXPECT_FALSE(isInWebsRole());
    // The host may read the assignments, though not their container's own attributes.
    deny("Role", "RP");
    EXPECT_EQ(loadSamAndReload(FROM_AD), LoadResult::installed);
    EXPECT_TRUE(isInWebsRole());
    // The host can't read the container's own attributes here, yet the removal has to be noticed.
    // The two later changes touch other places and must not bring back a cached list that still
    // has "nested".
    for (const char* change : {"remove(defined('nested')); touch('web', 'asg')",
                               "touch('europe', 'asg')", "remove(defined('here')); touch('web')"}) {
        editZones(change);
        EXPECT_EQ(loadSamAndReload(), LoadResult::installed) << change;
        EXPECT_FALSE(isInWebsRole()) << change;
    }

    // A container that doesn't exist is an empty one, unlike a container that can't be read: this
    // load succeeds and the assignments go.
    editZones(R"(remove(part_dn("Role", "web")))");
    EXPECT_EQ(loadSamAndReload(FROM_AD), LoadResult::installed) << "there are none any more";
    EXPECT_FALSE(isInWebsRole());
}

TEST_F(Rights, AreLoadedInTheBackgroundAfterAnotherLoad) {
    startInWeb();
    for (int i = 0; i < 2; ++i) {
        m_clock.advance(std::chrono::minutes(5));
        EXPECT_EQ(loadSamAndReload(), LoadResult::notNeeded);
    }
    revokeFromUser10();
    {
        // While the lock is held, the requested background load can't build. The old file stays in
        // use, so user0010 still has the role after the block. Once 31 seconds have passed with
        // the lock free, the load has been tried again.
        const BuildLock lock = BuildLock::acquire(Deadline::never());
        DeleteCache(Reload::background);
        awaitBackgroundWork();
    }
    EXPECT_TRUE(mayUseSsh("user0010"));
    m_clock.advance(std::chrono::seconds(31));
    awaitBackgroundWork();
    EXPECT_FALSE(mayUseSsh("user0010"));
}

TEST_F(Rights, SurviveBrokenLoads) {
    startInWeb();
    // A complete load is measured first, so that the later accidents can be placed at a fraction
    // of its length. With 200 steps they would fall at 20, 80 and 140.
    const int steps = m_tripwire.run([] { loadSamAndReload(FROM_AD); });
    const std::string installed = readFile(XR_CACHE_PATH);
    revokeFromUser10();
    const auto expectFailure = [] { EXPECT_EQ(loadSamAndReload(FROM_AD), LoadResult::failed); };
    const auto expectOldAnswers = [&](const char* accident) {
        // The comparison is made inside EXPECT_TRUE so that a failure doesn't print two binary
        // files. Equal bytes show that the broken load did not write into the installed file.
        EXPECT_TRUE(readFile(XR_CACHE_PATH) == installed) << accident;
        EXPECT_TRUE(mayUseSsh("user0010") && mayUseSsh("user0013")) << accident;
    };

    for (const int tenth : {1, 4, 7}) {
        m_tripwire.run(expectFailure, steps * tenth / 10, [] { setShuttingDown(true); });
        // The flag is global and would make the following loads fail too.
        setShuttingDown(false);
        expectOldAnswers("shutdown");
    }
    // The controller first disappears in the middle of a load; the next load then finds it gone
    // from the start. Neither may leave a build file.
    m_tripwire.run(expectFailure, steps * 7 / 10, [&] { stopController("DC1"); });
    expectFailure();
    expectOldAnswers("controller");
    EXPECT_EQ(buildFileCount(), 0u);
    goOffline();
    {
        // As if another process were building.
        const BuildLock lock = BuildLock::acquire(Deadline::never());
        goOnline();
        EXPECT_THAT(console("load-rights"), HasSubstr("busy"));
        expectOldAnswers("busy");
    }
    // strace kills the console at the call that would rename the new file to its final name. The
    // old file therefore stays complete, and the finished build file remains, since nobody is left
    // to remove it.
    console("load-rights",
            "strace -f -o /dev/null -P /var/velmorix/xr.cache -e "
            "inject=renameat,renameat2:signal=KILL");
    expectOldAnswers("killed");
    EXPECT_EQ(buildFileCount(), 1u);

    // Two processes are told to build at the same time, and both must succeed. Afterwards the file
    // of the killed process has been cleared away too.
    std::jthread other([] { EXPECT_THAT(console("load-rights force"), HasSubstr("ok")); });
    EXPECT_NE(loadSamAndReload({.force = true}), LoadResult::failed);
    other.join();
    EXPECT_FALSE(mayUseSsh("user0010"));
    EXPECT_TRUE(mayUseSsh("user0013"));
    EXPECT_EQ(buildFileCount(), 0u);
}

TEST_F(Rights, SurviveAFullDiskAndFollowOtherProcesses) {
    // The agent's directory is replaced by a small file system of its own, with the same contents,
    // so that filling it doesn't harm the host's disk. This comes before the start, as the agent
    // would otherwise have files open in the directory underneath.
    outputOf(
        "cp -a /var/velmorix /tmp/kept && mount -t tmpfs -o size=16m,mode=755 none /var/velmorix "
        "&& "
        "cp -a /tmp/kept/. /var/velmorix");
    startInWeb();
    revokeFromUser10();
    // The filler takes all the space and then gives back 60 KiB. A load can begin to write but
    // can't finish.
    outputOf(
        "cat /dev/zero >/var/velmorix/filler 2>/dev/null; truncate -s -60K /var/velmorix/filler");
    EXPECT_EQ(loadSamAndReload(), LoadResult::failed);
    EXPECT_TRUE(mayUseSsh("user0010"));
    fs::remove("/var/velmorix/filler");
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    EXPECT_FALSE(mayUseSsh("user0010"));

    // What another process has loaded holds at once, and our object cache doesn't undo it.
    editZones(R"(remove(defined("held")); touch("europe", "asg"))");
    EXPECT_THAT(console("load-rights"), HasSubstr("installed"));
    EXPECT_FALSE(mayUseSsh("user0013"));
    // This process last read the assignments while "held" still existed. Its forced build has to
    // notice that the other process's file is based on newer ones.
    EXPECT_EQ(loadSamAndReload({.force = true}), LoadResult::installed);
    EXPECT_FALSE(mayUseSsh("user0013"));
    // The agent lets go of its files first. The lazy unmount then uncovers the original directory
    // even if something still has a file open there.
    stopAgent();
    umount2("/var/velmorix", MNT_DETACH);
}

TEST_F(Rights, AreRebuiltWhenTheirFileIsUnfit) {
    startInWeb();
    const auto execute = [](const char* sql) {
        Sqlite::DB(XR_CACHE_PATH, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE).exec(sql);
    };
    // The file is missing, is no database, is cut off shortly after its first 4096 bytes, or is a
    // valid database without the expected tables. In each case the cache time reads 0 and the
    // first question has the file built again.
    const std::function<void()> accidents[] = {
        [] { DeleteCache(); },
        [] { std::ofstream(XR_CACHE_PATH) << "garbage"; },
        [] { fs::resize_file(XR_CACHE_PATH, 5000); },
        [&] { fs::remove(XR_CACHE_PATH), execute("create table other(x)"); },
    };
    for (const auto& accident : accidents) {
        accident();
        EXPECT_EQ(GetCacheTime(), 0);
        EXPECT_TRUE(mayUseSsh("user0010"));
        EXPECT_NE(GetCacheTime(), 0);
    }

    // Damage that only some queries meet is found by the next load.
    const int page = Sqlite::DB(XR_CACHE_PATH, SQLITE_OPEN_READONLY)
                         .prepare("select rootpage from sqlite_master where name = 'pam'")
                         .queryInt();
    // SQLite numbers its pages from 1, so page 5 would begin at 4 * 4096 = 16384. Opening the
    // stream for reading and writing keeps the rest of the file, and its header still looks sound.
    std::fstream(XR_CACHE_PATH).seekp((page - 1) * 4096) << "garbage";
    // The damaged table makes the answer a refusal, and the question itself doesn't start a build
    // here.
    EXPECT_FALSE(mayUseSsh("user0010"));
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);

    // Either file is a request to build although the stores are unchanged. It must be gone
    // afterwards, or each later load would build again.
    for (const char* request :
         {"/var/velmorix/.prestage.success", "/var/velmorix/.xr.cache.needs.refreshing"}) {
        std::ofstream{request};
        EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
        EXPECT_FALSE(fs::exists(request));
    }
    // Files of earlier versions don't tell from which containers they were built.
    execute("delete from velmora_sam_db_data where key = 'containers'");
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    EXPECT_EQ(loadSamAndReload(), LoadResult::notNeeded);

    goOffline();
    // Gives the file the look of an older schema. As the host is offline, it can only be converted
    // and not rebuilt; the invented application name proves that the old rows were kept.
    execute(
        "alter table command drop digest;"
        "update velmora_sam_db_data set value = '1.0.2' where key = 'schema_version';"
        "update pam set application = 'converted'");
    EXPECT_TRUE(PamAppOk(ADObject("CN=user0010,OU=People,DC=corp,DC=test"), "converted"));
    DeleteCache(Reload::now, true);
    // Nothing could replace the file while the host is offline, so this deletion has to leave it
    // usable.
    EXPECT_NE(GetCacheTime(), 0);
}

TEST_F(Rights, OfAClassicZoneAreBinaryRecords) {
    startAgent();
    EXPECT_FALSE(Enabled());
    EXPECT_TRUE(GetRolesForUser(userWithGroups("ann")).empty());

    editZones(R"(
header = "27" + "FF" * 21 + "00" * 17
new_store("classic", header + "01")
right("classic", "pam-ftp", header + "0003667470")
right("classic", "rs-jail-vi", header + "00027669" + "00" + "000124" + "000000" + "0000" + "00" + "0000003F" + "00" + "0000" * 3)
right("classic", "pc-cut", header + "00FF")
task("classic", "rs-jail", None, ["rs-jail-vi"])
task("classic", "role-inmate", header, ["pam-ftp", "pc-cut"], "rs-jail")
assign("classic", "mixed", "role-inmate", header, ["developers", "dee"])
)");
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    EXPECT_EQ(loadSamAndReload(), LoadResult::notNeeded);
    // bob has the role through the group "developers" and dee directly, which confines both to
    // "ftp". ann has no role, and in a classic zone this means no restriction, whereas in the zone
    // web it means no rights.
    for (const std::string name : {"bob", "dee", "ann"}) {
        const ADObject user = userWithGroups(name);
        EXPECT_EQ(IsSandBoxed(user), name != "ann") << name;
        EXPECT_EQ(PamAppOk(user, "sshd"), name == "ann") << name;
        EXPECT_TRUE(PamAppOk(user, "ftp")) << name;
    }
    const ADObjectList roles = GetRolesForUser(userWithGroups("bob"));
    // The right "pc-cut" belongs to the role too, but its record breaks off early. It gives no row
    // and doesn't disturb the others.
    EXPECT_THAT(rowsOf(roles), ElementsAre("inmate", "pam-ftp", "vi"));
    EXPECT_THAT(rowsOf(roles, "rsh"), ElementsAre("jail"));
    EXPECT_EQ(roles.back().getInt("operation", 0), 0x4000001);
    EXPECT_EQ(roles.back().getInt("flags", 0), 0x8000000);
    EXPECT_FALSE(GetRolesForUser(LocalUser{"daemon", "1", "1"}).at(0).attributeExists("offline"));

    // A move must not free a user from a restriction, although the login rights stay the same.
    for (const char* unit : {"People", "Staff"}) {
        editZones(VS(R"(sam.rename(find("dee"), "CN=dee,OU=%s,DC=corp,DC=test"))", unit));
        // After two hours the lookup meets the new DN before a load has followed the move. If the
        // old DN were simply not found, dee would count as a user without a role and be free.
        m_clock.advance(std::chrono::hours(2));
        EXPECT_TRUE(IsSandBoxed(userWithGroups("dee"))) << unit;
        awaitBackgroundWork();
        EXPECT_TRUE(IsSandBoxed(userWithGroups("dee"))) << unit;
    }

    // The setting "zonename" keeps the zone's former DN until the agent starts again.
    editZones(R"(sam.rename(zone_dn("classic"), zone_dn("renamed")))");
    m_clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);
    EXPECT_TRUE(IsSandBoxed(userWithGroups("bob")));
    editZones(R"(sam.rename(zone_dn("renamed"), zone_dn("classic")))");
    m_clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(loadSamAndReload(), LoadResult::installed);

    goOffline();
    m_clock.advance(std::chrono::minutes(2));
    EXPECT_TRUE(Enabled());
    // With the controller gone, the sweep has to report the outage rather than treat unreachable
    // objects as deleted. The roles kept in the file remain, and the first row now carries the
    // mark "offline", which it lacked before.
    EXPECT_THROW(sweep(SweepDepth::deep, Deadline::after(std::chrono::seconds(10))),
                 DNSUnavailableException);
    EXPECT_TRUE(GetRolesForUser(LocalUser{"daemon", "1", "1"}).at(0).getBool("offline", false));
    // The setting outweighs the stores: the file is still there, yet the feature counts as off.
    configure("xr.enabled: No");
    EXPECT_FALSE(Enabled());
}

}  // namespace
}  // namespace zorv::sam
