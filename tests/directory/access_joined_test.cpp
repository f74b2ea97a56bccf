// Who is shown, who may log in, and with which shell.
#include <filesystem>
#include <future>
#include <thread>

#include "base/access/legacy_mfa.h"
#include "base/access/overrides.h"
#include "base/access/profile_variables.h"
#include "base/access/shell.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/slots.h"
#include "base/directory/thread_work.h"
#include "base/dns/test_clock.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/test_log.h"
#include "base/membership/apply_pac.h"
#include "base/membership/group_members.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/session_data.h"
#include "base/rights/reload.h"
#include "base/users/account_state.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/periodic_calls.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"
#include "tests/directory/zone_editing.h"

namespace zorv {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

constexpr char LIST_FILE[] = "/etc/velmorix/names.list";
// Appended to the name of a setting, this makes it read its list from the file: "pam.deny.users"
// becomes "pam.deny.users: file:/etc/velmorix/names.list".
const std::string FROM_FILE = std::string(": file:") + LIST_FILE;

// Runs each test against a sample directory with an agent. Most tests change the configuration,
// the accounts or the clock and then compare who is shown or admitted. Whether the cache is
// flushed in between is often the very point of a test.
class Access : public SampleAgentTest {
protected:
    // The whole file is replaced, so no setting of an earlier case survives. Cached users and
    // groups stay, which the offline tests rely on.
    static void useOnly(const std::string& configuration) {
        writeFile("/etc/velmorix/velmorix.conf", configuration + "\n", 0644);
        Props().reload();
    }
    // The same, and all users and groups are read anew.
    static void startOverWith(const std::string& configuration) {
        useOnly(configuration);
        dcCache().flush(ZorvCache::Force::yes);
    }
    // Everybody may write to a file with mode 0666, and the tests expect a list in such a file to
    // be refused. With mode 0644 the same file is accepted.
    static void writeRefusedList() { writeFile(LIST_FILE, "somebody\n", 0666); }

    // Those of ann, bob and cy for whom `holds` is true.
    static std::string whoever(const std::function<bool(const ADObject&)>& holds) {
        // The names are tried in a fixed order, so an expected text must keep it: "ann cy", never
        // "cy ann". Each user is looked up anew, and `holds` sees what the look-up has just
        // served.
        std::vector<std::string> names;
        for (const char* name : {"ann", "bob", "cy"})
            if (holds(findUserByADName(name))) names.push_back(name);
        return joinStrings(names, " ");
    }
    static bool hasRealShell(const ADObject& user) {
        return user.getString("_LoginShell") != "/bin/false";
    }

    // "name", "#id", "%group" or "%#gid".
    static std::string entryFor(std::string key) {
        // "%#20004" loses its "%" and is then seen to be a number, so group 20004 is looked up by
        // gid. "bob" has neither mark and is looked up as a user's name. An empty result means
        // that nothing is shown.
        const bool isGroup = key.starts_with('%');
        if (isGroup) key.erase(0, 1);
        if (!key.starts_with('#')) return isGroup ? groupEntryByName(key) : passwdEntryByName(key);
        const uint32_t id = std::stoul(key.substr(1));
        return isGroup ? groupEntry(findGroupByGID(id, PrivateGroups::include))
                       : passwdEntry(findUserByUID(id));
    }
};

const std::string ANN = "ann:x:10001:20001:Ann in the zone:/home/ann:/bin/bash";
const std::string BOB = "bob:x:10002:20002:Bob Baker:/home/bob:/bin/sh";

// One configuration, with pairs of a key for `entryFor` and the entry expected for it. An empty
// entry means that the account must be hidden.
struct ShownCase {
    std::string configuration;
    std::vector<std::pair<std::string, std::string>> entries;
};

TEST_F(Access, OverridesAndIgnoreListsDecideWhatIsShown) {
    const std::string passwd = "nss.passwd.override: ", group = "nss.group.override: ";
    const std::string robert = "robert:x:5000:20002:Bob Baker:/home/bob:/bin/sh";
    // Numbers in an override may be hexadecimal or octal: 0x10 becomes uid 16 and 010 becomes gid
    // 8. Unusable ones leave the account as it was: "l001" is no number, and 4294967296 is one
    // more than 32 bits can hold. The key "#0" proves that it doesn't wrap round to root's uid.
    // The first entry that matches a user decides, so "-bob +:::::::" hides bob and shows the
    // others.
    const ShownCase cases[] = {
        {passwd + "+:::::::", {{"bob", BOB}}},
        {passwd + "-bob +:::::::", {{"bob", ""}, {"#10002", ""}, {"CORP\\bob", ""}, {"ann", ANN}}},
        {passwd + "+bob", {{"bob", BOB}, {"ann", ""}}},
        {passwd + "+bob:robert:secret:5000",
         {{"robert", robert}, {"#5000", robert}, {"#10002", ""}}},
        {passwd + "+BOB@corp.test:robert::5000", {{"#5000", robert}, {"robert", robert}}},
        {passwd + "+BOB:robert", {{"robert", ""}}},
        {passwd + "+bob:::0x10:010:B:/b:/s", {{"#16", "bob:x:16:8:B:/b:/s"}}},
        {passwd + "+bob:::l001:4294967296", {{"bob", BOB}, {"#0", ""}}},
        {passwd + "+ann:bob +bob:robert", {{"robert", ""}}},
        {passwd + "-@developers +:::::::", {{"bob", ""}, {"ann", ANN}}},
        {passwd + "+@staff:::::::/bin/rsh",
         {{"bob", "bob:x:10002:20002:Bob Baker:/home/bob:/bin/rsh"}, {"dee", ""}}},
        {passwd + "+@staff:::::::\nnss.passwd.override.primary_group_only: true",
         {{"bob", ""}, {"ann", ANN}}},
        {group + "-staff +::::", {{"%staff", ""}, {"%#20004", "admins:x:20004:ann"}}},
        {group + "+corp.test/Staff/admins:adm2::6000",
         {{"%adm2", "adm2:x:6000:ann"}, {"%#6000", "adm2:x:6000:ann"}, {"%#20004", ""}}},
        {group + "\"+admins::::zoe, bob\" +@staff::::",
         {{"%admins", "admins:x:20004:bob,zoe"}, {"%staff", ""}}},
        {"nss.user.ignore: bob", {{"bob", ""}, {"#10002", ""}, {"CORP\\bob", ""}, {"ann", ANN}}},
        {"pam.ignore.users: bob", {{"#10002", ""}, {"%developers", "developers:x:20002:cy"}}},
        {"nss.group.ignore: staff", {{"%staff", ""}, {"%#20001", ""}, {"ann", ANN}}},
    };
    startAgent();
    for (const auto& c : cases) {
        startOverWith(c.configuration);
        // The first pass follows a flush and reads the directory, while the second finds the
        // accounts in the cache. Both must give the same answers, by name as well as by number.
        for (const char* source : {"directory", "cache"})
            for (const auto& [key, entry] : c.entries)
                EXPECT_EQ(entryFor(key), entry) << c.configuration << ", " << key << ", " << source;
    }

    // A list that can't be used must raise an error, because either answer, shown or hidden, would
    // be a guess.
    writeRefusedList();
    for (const char* key : {"nss.passwd.override", "nss.user.ignore"}) {
        startOverWith(key + FROM_FILE);
        EXPECT_THROW(entryFor("#10002"), ZORVException) << key;
    }
}

TEST_F(Access, AnOverrideEndsWhenItsEntryIsGone) {
    ShiftedClock clock;
    startAgent();
    startOverWith("nss.group.override: +admins::::zoe\nnss.passwd.override: +bob:robert::::B");
    EXPECT_THAT(entryFor("robert"), HasSubstr(":B:"));
    EXPECT_TRUE(isOverrideActive());
    ASSERT_EQ(NssGetOverrideGroupsWithMembers().size(), 1U);

    const ADObject admins = findGroupByADName("admins");
    // Two local lines have the right name, but only the second also has the gid 20004. So "local"
    // is added and "no" is not, and zoe, who is in both lists, appears once.
    writeFile("/etc/group", "admins:x:7:no\nadmins:x:20004:zoe,local\n");
    AddLocalGroupMembers(admins);
    EXPECT_EQ(joinComma(admins["_Members"]), "local, zoe");

    useOnly("quorad.cache.expires: 30");
    EXPECT_FALSE(isOverrideActive());
    // The new configuration lets entries expire after 30 seconds, so after 40 they are read again
    // and the overridden names and members must be gone. There is no flush here that would hide a
    // leftover.
    clock.advance(std::chrono::seconds(40));
    EXPECT_EQ(entryFor("robert"), "");
    EXPECT_EQ(entryFor("#10002"), BOB);
    EXPECT_EQ(entryFor("%admins"), "admins:x:20004:ann");
}

// There, the refresh of a listed group reads that group again, as a member of its own member.
TEST_F(Access, AnOverrideCountsInACircleOfGroups) {
    withAccounts(R"py(
group("editors", GLOBAL, "ann", gid=5071); group("writers", GLOBAL, "bob", "editors", gid=5072)
join("editors", "writers")
)py");
    ShiftedClock clock;
    startAgent();
    // With the override, editors has just cy, and writers has bob and the members of editors,
    // hence "bob,cy". The last row takes the override away again, and ann must come back to both
    // groups.
    const struct {
        std::string configuration, editors, writers;
    } changes[] = {{"", "ann,bob", "ann,bob"},
                   {"nss.group.override: +editors::::cy +::::", "cy", "bob,cy"},
                   {"", "ann,bob", "ann,bob"}};
    for (const auto& change : changes) {
        useOnly("pam.allow.groups: editors writers\n" + change.configuration);
        // Several refreshes are needed to show that the lists are stable, since each group is read
        // again through the other and a wrong member could travel round the circle.
        for (int refreshes = 0; refreshes < 3; ++refreshes) {
            clock.advance(std::chrono::minutes(50));
            RefreshPamControlGroups();
        }
        EXPECT_EQ(entryFor("%editors"), "editors:x:5071:" + change.editors);
        EXPECT_EQ(entryFor("%writers"), "writers:x:5072:" + change.writers);
    }
}

TEST_F(Access, PamListsDecideWhoMayLogIn) {
    // An allow list refuses those whom it doesn't name, and being allowed by name outweighs being
    // denied: bob is on both lists of the third case and gets in. Offline, unknown groups count
    // against the user both ways. They can't fulfil "pam.allow.groups", and with "pam.deny.groups"
    // nobody is admitted, not even for "nosuch", which refuses nobody while the directory can be
    // asked.
    const struct {
        std::string configuration;
        // With the directory, and without it for users whose groups were never read.
        std::string allowed, allowedOffline;
    } cases[] = {
        {"", "ann bob cy", "ann bob cy"},
        {"pam.allow.users: bob cy@corp.test ANN@corp.test", "bob cy", "bob cy"},
        {"pam.allow.users: bob\npam.deny.users: bob", "bob", "bob"},
        {"pam.allow.users: cy\npam.allow.groups: nosuch admins", "ann cy", "cy"},
        {"pam.allow.groups: corp.test/Staff/company", "ann bob cy", ""},
        {"pam.deny.users: bob", "ann cy", "ann cy"},
        {"pam.deny.groups: admins", "bob cy", ""},
        {"pam.deny.groups: developers@corp.test", "ann", ""},
        {"pam.deny.groups: \"Domain Users\"", "", ""},
        {"pam.deny.groups: nosuch", "ann bob cy", ""},
        {"pam.deny.users" + FROM_FILE, "", ""},
        {"pam.deny.groups" + FROM_FILE, "", ""},
        {"pam.allow.users" + FROM_FILE, "", ""},
    };
    startAgent();
    writeRefusedList();
    for (const auto& c : cases) {
        startOverWith(c.configuration);
        // The lists take effect in three places: the shell, the login rights and the direct check.
        // They must agree, or one way in would admit a user whom another refuses.
        EXPECT_EQ(whoever(hasRealShell), c.allowed) << c.configuration;
        EXPECT_EQ(whoever(hasLoginRights), c.allowed) << c.configuration;
        EXPECT_EQ(whoever(IsUserAllowed), c.allowed) << c.configuration;
    }

    // With this setting a refusal by the lists no longer replaces the shell, so bob keeps his
    // although he is denied.
    startOverWith("pam.deny.change.shell: false\npam.deny.users: bob");
    EXPECT_EQ(whoever(hasRealShell), "ann bob cy");
    // One group is in the cache, but without its members.
    findGroupByADName("admins");
    goOffline();
    for (const auto& c : cases) {
        // The cache is not flushed here, since offline it is the only source of users.
        useOnly(c.configuration);
        EXPECT_EQ(whoever(IsUserAllowed), c.allowedOffline) << c.configuration;
    }
    // Whether bob is in admins can't be found out now. The override has to throw, because it would
    // otherwise show a user who may have been removed.
    useOnly("nss.passwd.override: -@admins +:::::::");
    EXPECT_THROW(NssOverrideUser(findUserByADName("bob")), ZORVException);
    // The same doubt about multi-factor authentication is settled by requiring it.
    useOnly("quorad.legacyzone.mfa.required.groups: admins");
    EXPECT_TRUE(IsMfaRequiredUser(findUserByADName("bob"), defaultOps));
}

TEST_F(Access, AListedGroupHasTheMembersThatTheControllerGivesIt) {
    withAccounts(R"py(
group("newsletter", 2, "bob"); group("secure", GLOBAL, "cy", "newsletter")
group("archive", GLOBAL, "bob"); user("box")
profile("archive", "User", "uid:5062", "gid:5062", "home:/", "shell:/bin/sh", "unix_enabled:True",
        account_sid=sid("box"))
)py");
    // Group secure contains cy and the group newsletter, and bob is in newsletter. The expected
    // results count cy alone for secure, so bob doesn't get in through the nested group, although
    // newsletter itself, when listed, does count him. This holds for the PAM lists and the
    // overrides alike.
    const struct {
        std::string configuration, shown, allowed;
    } cases[] = {
        {"pam.allow.groups: secure", "ann bob cy", "cy"},
        {"pam.allow.groups: newsletter", "ann bob cy", "bob"},
        {"pam.deny.groups: secure", "ann bob cy", "ann"},
        {"nss.passwd.override: +@secure", "cy", "ann bob cy"},
        {"nss.passwd.override: -@secure +:::::::", "ann", "ann bob cy"},
        // There is also a user with this Unix name and a private group.
        {"pam.deny.groups: archive", "ann bob cy", "ann cy"},
        {"pam.allow.groups: archive", "ann bob cy", "bob"},
    };
    startAgent();
    for (const auto& c : cases) {
        startOverWith(c.configuration);
        // Both member lists are loaded first, so that the decisions below can draw on the groups'
        // lists as well as on those of the users.
        for (const char* group : {"newsletter", "secure"})
            EXPECT_TRUE(checkMembershipRefresh(findGroupByADName(group), defaultOps));
        for (const char* source : {"directory", "cache"}) {
            EXPECT_EQ(whoever(isUnixObject), c.shown) << c.configuration << ", " << source;
            EXPECT_EQ(whoever(IsUserAllowed), c.allowed) << c.configuration << ", " << source;
        }
    }
}

TEST_F(Access, AnOverrideMayNameAGroupWhoseNameIsAUsersUnixName) {
    withAccounts(R"py(
group("oracle", GLOBAL, "bob"); user("svc_ora")
profile("oracle", "User", "uid:5063", "gid:5063", "home:/", "shell:/bin/sh", "unix_enabled:True",
        account_sid=sid("svc_ora"))
)py");
    ShiftedClock clock;
    startAgent();
    // Entries expire after 30 seconds and each round moves the clock by 40, so the later rounds
    // read everything again. In each of them "@oracle" must mean the directory group, which gives
    // bob the home /o, and the plain name must mean the user with uid 5063.
    startOverWith("quorad.cache.expires: 30\nnss.passwd.override: +@oracle::::::/o: +:::::::");
    for (int age = 0; age < 3; ++age) {
        EXPECT_THAT(entryFor("bob"), HasSubstr(":/o:")) << age;
        EXPECT_THAT(entryFor("oracle"), StartsWith("oracle:x:5063:")) << age;
        clock.advance(std::chrono::seconds(40));
    }
}

TEST_F(Access, TheListThatWasReadLastTellsWhoIsInAGroup) {
    withAccounts("group('gate', GLOBAL, 'ann', 'bob')");
    ShiftedClock clock;
    startAgent();
    // The first listed group belongs to an unknown domain. It must not keep the second from being
    // judged.
    startOverWith("pam.deny.change.shell: false\npam.allow.groups: gone@nowhere.test gate");
    // Forced, so that the groups are fetched even when the cached ones are still fresh.
    const auto readGroupsOf = [](const char* name) {
        fetchGroups(findUserByADName(name), defaultOps | CacheOps::forced);
    };
    for (const char* name : {"ann", "bob", "cy"}) readGroupsOf(name);
    EXPECT_EQ(whoever(IsUserAllowed), "ann bob");

    // A group's new list tells of cy before the user's own does.
    withAccounts("join('gate', 'cy')");
    // The clock moves on before each new reading, because the times of the two lists decide which
    // of them is believed.
    clock.advance(std::chrono::seconds(10));
    refreshGroupUsers(findGroupByADName("gate"), refreshOps);
    EXPECT_EQ(whoever(IsUserAllowed), "ann bob cy");

    // A logon would bring bob's new groups just so.
    withAccounts("leave('gate', 'bob')");
    clock.advance(std::chrono::seconds(10));
    // Now the user's list is the newer one. The group's list still names bob, but he must no
    // longer be admitted.
    readGroupsOf("bob");
    EXPECT_EQ(whoever(IsUserAllowed), "ann cy");
    goOffline();
    EXPECT_EQ(whoever(IsUserAllowed), "ann cy");
    // The deny list turns the question round: ann and cy are in the group and are refused, while
    // bob has left it. Testing both directions shows that the membership is known, not merely
    // assumed to someone's disadvantage.
    useOnly("pam.deny.groups: gate");
    EXPECT_EQ(whoever(IsUserAllowed), "bob");
}

TEST_F(Access, ADeletedGroupOnTheDenyListRefusesNobodyInAnOutage) {
    ShiftedClock clock;
    startAgent();
    startOverWith(
        "pam.deny.groups: deleted corp.test/Staff/deleted\nquorad.cache.expires: 3h\n"
        "nss.passwd.override: -@gone +:::::::");
    EXPECT_EQ(whoever(IsUserAllowed), "ann bob cy");
    // Lists the users as a name service enumeration does, and counts them up to the first null
    // item.
    const auto countListed = [] {
        SessionData listing;
        int count = 0;
        while (!listing.nextItem(DSObjectType_User).isNull()) ++count;
        return count;
    };
    const int users = countListed();
    EXPECT_GT(users, 0);
    // Takes the function out of the daemon's own table, so the test covers what a daemon would
    // really call.
    const auto makeCall = [](std::string_view name) {
        for (const PeriodicCall& call : periodicCalls())
            if (call.name == name) call.make();
    };
    // The sweep removes what is older than two hours, and may come just before the next refresh.
    clock.advance(std::chrono::minutes(119));
    makeCall("RefreshPamControlGroups");
    makeCall("NssRefreshPasswdOverrideGroups");
    // That the groups don't exist was first learned 121 minutes ago, which is past the two hours
    // of the sweep. The refreshes two minutes ago have renewed this knowledge, so it must survive.
    // If it were lost, the deny list couldn't be judged offline and would refuse everybody.
    clock.advance(std::chrono::minutes(2));
    makeCall("flushOld");
    goOffline();
    EXPECT_EQ(whoever(IsUserAllowed), "ann bob cy");
    EXPECT_EQ(countListed(), users);
    clock.advance(std::chrono::hours(2));
    // The outage has lasted two hours by now, and neither call may remove what is remembered: the
    // sweep does nothing without a connection.
    makeCall("RefreshPamControlGroups");
    makeCall("flushOld");
    EXPECT_EQ(whoever(IsUserAllowed), "ann bob cy");
    stopAgent();
}

TEST_F(Access, AnAccountThatWasMissingAtFirstIsKnownInAnOutage) {
    ShiftedClock clock;
    startAgent();
    startOverWith(
        "quorad.unixname.case.insensitive: true\n"
        "pam.deny.groups: corp.test/staff/Late");
    // The cache indexes the accounts by other names than these.
    const auto countKnown = [] {
        // Each look-up adds one when it finds the account, so the sum is 2 only if both the path
        // and the upper-case name work.
        return isUsable(findUserByADName("corp.test/Staff/later")) +
               isUsable(findUserByUnixName("LATER"));
    };
    EXPECT_EQ(countKnown(), 0);
    EXPECT_EQ(whoever(IsUserAllowed), "ann bob cy");
    withAccounts("group('late', GLOBAL, 'bob'); user('later', 8400)");
    // More than an hour has passed, so the answers that these accounts don't exist have expired
    // and the directory is asked again.
    clock.advance(std::chrono::minutes(61));
    EXPECT_EQ(countKnown(), 2);
    EXPECT_EQ(whoever(IsUserAllowed), "ann cy");
    goOffline();
    // The accounts were found by a path and by a name in another case. Offline the same spellings
    // must lead to them, and the older negative answers must not.
    EXPECT_EQ(countKnown(), 2);
    EXPECT_EQ(whoever(IsUserAllowed), "ann cy");
}

TEST_F(Access, AListThatWasReadWhileTheClockWasAheadIsReadAgain) {
    withAccounts("user('early'); group('hasty', GLOBAL, 'early')");
    ShiftedClock clock;
    startAgent();
    useOnly("pam.allow.groups: hasty");
    const time_t now = wallSeconds();
    const auto isAllowed = [] { return IsUserAllowed(findUserByADName("early")); };
    // Either list can tell: the user's, or the group's.
    for (const bool readsMembers : {false, true}) {
        // A list read now is dated eight hours ahead. When the clock is set back, its age is
        // negative, and a plain comparison with a maximum age would keep it fresh for eight hours
        // and more.
        clock.setWall(now + 8 * 3600);
        dcCache().flush(ZorvCache::Force::yes);
        if (readsMembers)
            checkMembershipRefresh(findGroupByADName("hasty"), defaultOps, MemberSide::directory);
        EXPECT_TRUE(isAllowed());
        clock.setWall(now);
        // early leaves the group after the clock was corrected. Only a new reading can show this,
        // so a cached list would fail the next check.
        withAccounts("leave('hasty', 'early')");
        EXPECT_FALSE(isAllowed()) << readsMembers;
        // Restores the membership, so that the second round starts like the first.
        withAccounts("join('hasty', 'early')");
    }
}

TEST_F(Access, NobodyIsServedBeforeAllChecksHavePassed) {
    startAgent();
    writeRefusedList();
    // The override can be judged, but the ignore list that is also in force can't be read. The
    // look-up must fail as a whole.
    startOverWith("nss.passwd.override: +@admins::::::/a: +:::::::\nnss.user.ignore" + FROM_FILE);
    EXPECT_THROW(entryFor("#10002"), ZORVException);
    // The failed look-up must not have left the user in the cache either, or the next one would
    // serve him with half of the checks done.
    EXPECT_FALSE(isUsable(findUserByADName("bob", cacheOnlyOps)));
}

TEST_F(Access, ManyUsersAreCheckedWithoutATicketForEach) {
    startAgent();
    startOverWith("pam.allow.groups: admins");
    // The log is captured from here on, at the level at which the use of a ticket would be noted.
    const CapturedLog log("DEBUG");
    EXPECT_THAT(entryFor("%company"), HasSubstr("ann,bob,cy"));
    EXPECT_EQ(whoever(hasRealShell), "ann");
    // The member list of admins already tells who is in it. Asking for a ticket for each user
    // would give the same answers, so only the log can show the difference.
    EXPECT_EQ(log.text().find("from S4U PAC"), std::string::npos);
}

TEST_F(Access, ARefusalForWantOfAnAnswerIsSoonDecidedAgain) {
    ShiftedClock clock;
    startAgent();
    writeRefusedList();
    startOverWith("pam.deny.users" + FROM_FILE);
    EXPECT_THAT(entryFor("bob"), EndsWith(":/bin/false"));

    std::filesystem::permissions(LIST_FILE, std::filesystem::perms(0644));
    // Ten seconds would not make an ordinary entry expire. A refusal that was due to an unreadable
    // list must be decided again all the same, and bob, who isn't on the list, gets his shell
    // back.
    clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(entryFor("bob"), BOB);
}

TEST_F(Access, WhomTheListsRefusedIsAdmittedAsSoonAsTheyChange) {
    // Someone counts as admitted only when the login check, the PAM lists and the shell all agree,
    // so a stale answer in one of them is noticed.
    const auto admitted = [] {
        return whoever([](const ADObject& user) {
            return isUserAllowedLogin(user, defaultOps) && IsUserAllowed(user) &&
                   hasRealShell(user);
        });
    };
    useOnly("pam.allow.groups: admins");
    startAgent();
    EXPECT_EQ(admitted(), "ann");
    withAccounts("join('admins', 'bob')");
    // Nothing is flushed and the clock stands still. The logon itself brings the new membership,
    // and the earlier refusal has to give way to it.
    EXPECT_EQ(logOn("bob"), 0);
    EXPECT_EQ(admitted(), "ann bob");
    withAccounts("leave('admins', 'bob')");

    // The zone refuses dee, whatever the lists say.
    const auto admitsDee = [] { return isUserAllowedLogin(findUserByADName("dee"), defaultOps); };
    EXPECT_FALSE(admitsDee());
    goOffline();
    // bob and cy were not admitted by the first configuration for want of a group. With the new
    // list their cached refusals must not count any more, even though no directory can be asked.
    useOnly("pam.deny.users: ann");
    EXPECT_EQ(admitted(), "bob cy");
    EXPECT_FALSE(admitsDee());
}

TEST_F(Access, AUserWhoIsFetchedAsAMemberIsStillChecked) {
    startAgent();
    startOverWith("pam.deny.users: bob");
    // This look-up brings bob and cy into the cache as members, without anybody having asked for
    // them. The two checks after it must show that the deny list was still applied to bob.
    EXPECT_EQ(entryFor("%developers"), "developers:x:20002:bob,cy");
    EXPECT_THAT(entryFor("#10002"), EndsWith(":/bin/false"));
    EXPECT_THAT(entryFor("cy"), EndsWith(":/bin/bash"));
}

TEST_F(Access, AUserWhoWasReadInBulkIsNeverServedUnchecked) {
    editZones(R"(
add_user("unseen"); user_profile("unseen", "unseen", 8100, "web")
change(account("unseen").dn, userPrincipalName="u.n@corp.test"))");
    startAgent("web");
    // The flag marks this thread as filling the cache in bulk and is taken back at the end of the
    // scope, so the look-ups after it are ordinary ones.
    const auto readInBulk = [](const std::string& name) {
        const ScopedThreadFlag bulkFill(threadWork().bulkFillInProgress);
        EXPECT_TRUE(isUnixObject(findUserByADName(name)));
    };
    // The search for this name is remembered.
    readInBulk("u.n@corp.test");
    // The account has a profile in the zone but no role. The bulk reading may take it for a Unix
    // user, but an ordinary look-up has to check it and show nothing, although it can reuse the
    // remembered search.
    EXPECT_EQ(entryFor("u.n@corp.test"), "");

    dcCache().flush(ZorvCache::Force::yes);
    readInBulk("unseen");
    goOffline();
    // Offline the missing checks can't be made up for, so the look-up throws instead of serving
    // the account as it was stored.
    EXPECT_THROW(entryFor("#8100"), ZORVException);
    EXPECT_THROW(entryFor("unseen"), ZORVException);
}

TEST_F(Access, ARemovedMemberStaysRemovedThoughTheGroupLacksTheName) {
    startAgent();
    // cy is listed before "-@company", so he stays and the others of the group are removed. Their
    // names then vanish from the group's own member list.
    startOverWith("nss.passwd.override: +cy: -@company +:::::::\nquorad.cache.refresh.user: 0");
    EXPECT_EQ(entryFor("%company"), "company:x:20003:cy");
    // bob is no longer named in the cached group. He must still be recognized as a member of it,
    // since the last entry would otherwise show him.
    EXPECT_EQ(passwdEntry(findUserByADName("bob", refreshOps)), "");
}

TEST_F(Access, ASecondIdentityIsCheckedLikeTheFirst) {
    // Three profiles belong to one directory account. The second and the third have GUIDs of their
    // own, so the cache can tell the identities apart.
    editZones(R"(
add_user("twin"); user_profile("twin", "twin", 8200)
user_profile("twin2", "twin", 8201, altGuid="1" * 32)
user_profile("twin3", "twin", 8202, altGuid="2" * 32, unix_enabled=False))");
    startAgent();
    startOverWith("pam.deny.users: twin2\nnss.passwd.override: +twin:first +:::::::/bin/zsh");
    const ADObject first = findUserByName("first");
    first["_SysRightsAcquired"] = first.getAcquired() + 1;
    dcCache().update(first);
    // The refusals differ in their cause: twin2 is on the deny list, and the profile of twin3 is
    // disabled. Both must win over /bin/zsh from the override, and nothing decided for "first" may
    // be taken over.
    EXPECT_EQ(entryFor("twin2"), "twin2:x:8201:20001:-:/home:/bin/false");
    EXPECT_EQ(entryFor("twin3"), "twin3:x:8202:20001:-:/home:/bin/false");

    // Refreshing the second identity must not put its older copy in the place of the first.
    first["_passwordHash"] = "new";
    dcCache().update(first);
    // With a refresh time of 0 the next look-up really reads the second identity again instead of
    // returning the cached one.
    configure("quorad.cache.refresh: 0\n");
    EXPECT_TRUE(isUsable(findUserByUID(8201, refreshOps)));
    EXPECT_EQ(findUserByName("first").getString("_passwordHash"), "new");
}

TEST_F(Access, ANewcomerKeepsTheNamesOfALeaver) {
    ShiftedClock clock;
    editZones(R"(add_user("kit"); user_profile("kit", "kit", 8300))");
    startAgent();
    const ADObject leaver = findUserByName("kit");
    // The old account loses its profile and is renamed, and a new one takes over its name and its
    // uid 8300. Only the GUID tells them apart now.
    editZones(R"(
sam.delete(profile_dn("User", "kit"))
sam.rename("CN=kit," + STAFF, "CN=kit-old," + STAFF)
change("CN=kit-old," + STAFF, sAMAccountName="kit-old")
add_user("kit"); user_profile("kit", "kit", 8300))");
    clock.advance(std::chrono::seconds(10));
    const ADObject newcomer = findUserByADName("kit", refreshOps | CacheOps::forced);
    ASSERT_NE(newcomer.guid(), leaver.guid());
    // The Unix name and the uid led to the leaver before. Both must now lead to the newcomer, and
    // removing the leaver's old names must not take them from him.
    EXPECT_EQ(findUserByUnixName("kit").guid(), newcomer.guid());
    EXPECT_EQ(findUserByUID(8300).guid(), newcomer.guid());
}

TEST_F(Access, ListsRequireMultiFactorAuthenticationInAClassicZone) {
    startAgent();
    writeRefusedList();
    const ADObject ann = findUserByName("ann");
    const std::string users = "quorad.legacyzone.mfa.required.users";
    const std::string groups = "quorad.legacyzone.mfa.required.groups";
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {users + ": *", "ann bob cy"},
        {users + ": CORP+ANN cy.cooper@corp.test", "ann cy"},
        {users + ": BOB corp.test/staff/cy ann@other.test", "bob cy"},
        {users + ": " + ann.sid().toDN() + " \"CN=bob,OU=Staff,DC=corp,DC=test\"", "ann bob"},
        {users + ": " + ann.guid().toDN(), "ann"},
        {groups + ": developers", "bob cy"},
        {groups + ": admins nosuch", "ann bob cy"},
        {users + FROM_FILE, "ann bob cy"},
    };
    // Makes a predicate for `whoever` that tests one bit of the stored rights. Rights that are
    // missing count as 0.
    const auto hasRight = [](uint32_t right) {
        return [=](const ADObject& user) { return (user.getUInt("_SysRights", 0) & right) != 0; };
    };
    for (const auto& [configuration, required] : cases) {
        startOverWith("quorad.legacyzone.mfa.enabled: true\n" + configuration);
        EXPECT_EQ(whoever(hasRight(SYSRIGHT_MFA_REQUIRED)), required) << configuration;
    }

    const std::string lists = users + ": ann\nquorad.legacyzone.mfa.rescue.users: ann\n";
    // The lists alone change nothing: the rights stay 0x3 until the feature is enabled. Then the
    // same two lists add 0x240, which gives 0x243.
    startOverWith(lists);
    EXPECT_THAT(accessReport(findUserByName("ann")), HasSubstr("system rights: 0x3\n"));
    startOverWith(lists + "quorad.legacyzone.mfa.enabled: true");
    EXPECT_EQ(accessReport(findUserByName("ann")),
              "visible: yes\nsystem rights: 0x243\nallowed by the PAM lists: yes\n"
              "multi-factor required: yes\naccount state: normal\n");
}

TEST_F(Access, KeepsTheListedGroupsInTheCache) {
    ShiftedClock clock;
    // The interval is set before the agent starts, and the lists only afterwards, so the groups
    // can't have been fetched during the start.
    configure("quorad.legacyzone.mfa.background.fetch.interval: 10s\n");
    startAgent();
    configure(
        "quorad.legacyzone.mfa.required.groups: nosuch company\n"
        "pam.deny.groups: nosuch admins\nnss.passwd.override: +@developers: +:::::::");
    const auto cached = [](const char* name) { return findGroupByADName(name, cacheOnlyOps); };
    EXPECT_FALSE(isUsable(cached("company")));
    // Twenty seconds are more than the interval of ten, so the fetch is due. It still needs
    // `awaitBackgroundWork`, because it runs on a queue.
    clock.advance(std::chrono::seconds(20));
    awaitBackgroundWork();
    EXPECT_TRUE(isUsable(cached("company")));

    RefreshPamControlGroups();
    NssRefreshPasswdOverrideGroups();
    // The group is taken from the cache alone, so the members seen here must have been stored by
    // the two refreshes. The unknown group in front of admins must not stop them.
    EXPECT_EQ(joinComma(cached("admins")["_Members"]), "ann");
    EXPECT_EQ(joinComma(cached("developers")["_Members"]), "bob, cy");
}

TEST_F(Access, FetchesUsersByTheirDns) {
    // Parentheses and asterisks have a meaning in LDAP filters. A search by this DN works only if
    // they are escaped.
    editZones(R"py(sam.add({"dn": "CN=odd (*)," + STAFF, "objectClass": "user"}))py");
    startAgent();
    const std::vector<std::string> dns = {findUserByName("ann").toString(),
                                          "CN=odd (*),OU=Staff,DC=corp,DC=test"};
    EXPECT_EQ(batchFetchUsers(dcBinding(), dns, defaultOps).size(), 2U);
    // An empty list must give no users, rather than a search without a condition.
    EXPECT_EQ(batchFetchUsers(dcBinding(), {}, defaultOps).size(), 0U);
    EXPECT_EQ(GetUserNameByUid(10002), "bob");
    EXPECT_EQ(GetUserNameByUid(0), "root");
}

TEST_F(Access, VariablesAreExpandedInProfiles) {
    startAgent("web");
    const ADObject ann = findUserByName("ann"), cy = findUserByName("cooper");
    // For a private group "%{pgroup}" has to give the user's own name, here "cooper", because
    // there is no group object to take a name from.
    cy["_Gid"] = PRIVATE_GROUP_GID;
    ann["unixUserPassword"] = "$6$hash";
    // Names of variables are exact, so "%{Shell}" is unknown and makes the profile partial, while
    // attribute names after "u:" ignore case. An attribute without a value becomes empty text, and
    // so does the password hash, which must not leak into a profile. An unclosed "%{user" stays as
    // it is. A configured value is inserted without a further expansion, hence "%{user}" as the
    // result for the shell.
    const struct {
        std::string configuration;
        const ADObject& user;
        std::string text;
        // Nothing for a partial profile.
        std::optional<std::string> expanded;
    } cases[] = {
        {"", ann, "/home/%{user}%{user}@%{host}", "/home/annann@host1"},
        {"", ann, "%{pgroup}", "staff"},
        {"", cy, "%{pgroup}", "cooper"},
        {"", ann, "%{u:DISPLAYNAME}, %{u:department}%{shell}", "Ann Archer, /bin/bash"},
        {"", ann, "%{u:unixUserPassword}", ""},
        {"", ann, "a}%{user}%{user", "a}ann%{user"},
        {"", ann, "%{Shell}", std::nullopt},
        {"", ann, "%{}", std::nullopt},
        {"nss.runtime.var.shell: %{user}", ann, "%{shell}", "%{user}"},
        {"nss.runtime.defaultvalue.var.shell: no", ann, "%{shell}", "/bin/bash"},
        {"nss.runtime.defaultvalue.var.user: x", ann, "%{user}", "x"},
    };
    for (const auto& c : cases) {
        useOnly(c.configuration);
        // The functions differ for the two outcomes: an unknown variable must raise
        // `NotFoundException` and not merely leave the text as it was.
        if (c.expanded)
            EXPECT_EQ(doExpansion(c.user, c.text, defaultOps), c.expanded) << c.text;
        else
            EXPECT_THROW(doExpansion(c.user, c.text, defaultOps), NotFoundException) << c.text;
    }
}

TEST_F(Access, RolesDecideInAHierarchicalZone) {
    // The accounts get the uids from 8000 to 8005 in the order of the list. Three of them are put
    // into company and have a role through it. boxed gets a role of his own with the rights 3, and
    // norole and joiner have none yet. The home of partial contains a variable that doesn't exist.
    editZones(R"(
for number, name in enumerate(["norole", "partial", "leaver", "boxed", "member", "joiner"]):
    add_user(name, *([] if name in ("norole", "boxed", "joiner") else ["company"]))
    home = dict(partial="/%{nosuch}", member="/%{pgroup}").get(name, "/")
    user_profile(name, name, 8000 + number, "web", home=home, gid=40004)
STORE = "CN=SystemAuthorization,CN=Authorization,CN=global,OU=Zones,DC=corp,DC=test"
role = "CN=boxed,CN=AzTaskObjectContainer-SystemAuthorization," + STORE
sam.add({"dn": role, "objectClass": "msDS-AzTask", "msDS-AzTaskIsRoleDefinition": "TRUE",
         "msDS-AzApplicationData": "sysrights=3|visible=true"})
sam.add({"dn": "CN=boxed,CN=AzRoleObjectContainer-SystemAuthorization," + STORE,
         "objectClass": "msDS-AzRole", "msDS-AzApplicationData": "ptype=u",
         "msDS-TasksForAzRole": role, "msDS-MembersForAzRole": str(account("boxed").dn)})
)");
    ShiftedClock clock;
    configure("quorad.cache.expires.user.membership: 30\n");
    startAgent("web");
    EXPECT_THAT(entryFor("%company"), HasSubstr("member"));
    // "/%{pgroup}" was expanded with the name of group 40004.
    EXPECT_EQ(entryFor("member"), "member:x:8004:40004:-:/sysadmins:/bin/sh");
    EXPECT_EQ(entryFor("norole"), "");
    // He has a role, but his home can't be expanded, and a partial profile is not shown.
    EXPECT_EQ(entryFor("partial"), "");
    EXPECT_THAT(entryFor("boxed"), EndsWith(RESTRICTED_SHELL));
    EXPECT_EQ(entryFor("leaver"), "leaver:x:8002:40004:-:/:/bin/sh");
    EXPECT_THROW(IsMfaRescueUser(findUserByName("leaver")), SystemException);

    // The expired groups serve once more, and the background finds that the role is lost.
    editZones(R"(sam.add_remove_group_members("company", ["leaver"], False))");
    // Memberships expire after 30 seconds, so the cached ones are now too old.
    clock.advance(std::chrono::seconds(40));
    EXPECT_TRUE(isUserAllowedLogin(findUserByName("leaver"), defaultOps));
    awaitBackgroundWork();
    EXPECT_EQ(entryFor("leaver"), "");

    // A look-up that began before the background's decision may end, and store the user, after it.
    editZones(R"(sam.add_remove_group_members("company", ["leaver"], True))");
    // The user alone is flushed, so that he is read with his regained group and the next loss can
    // be tested.
    dcCache().flush(findUserByADName("leaver"));
    EXPECT_NE(entryFor("leaver"), "");
    editZones(R"(sam.add_remove_group_members("company", ["leaver"], False))");
    clock.advance(std::chrono::seconds(40));
    const ADObject late = findUserByADName("leaver", refreshOps);
    EXPECT_TRUE(isUnixObject(late));
    awaitBackgroundWork();
    // Puts the older object, which still counts as a Unix user, over the decision of the
    // background. The wrong state may last a moment, but the look-up after the next ten seconds
    // must correct it.
    dcCache().store(late);
    clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(entryFor("leaver"), "");

    // The groups in a PAC, as a logon brings them, give and take the Unix identity too. The first
    // look-up has the expired groups fetched in the background.
    findUserByName("member");
    awaitBackgroundWork();
    const ADObject member = findUserByName("member");
    PacInfo pac;
    // The PAC lacks company, so member loses the role that depends on it, although the directory
    // would still name him there.
    pac.GroupSids = {findGroupByADName("Domain Users").sid()};
    updateUserFromPAC(member, pac, {.updateGroups = true}, PacStore::justUpdate, defaultOps);
    EXPECT_EQ(entryFor("member"), "");
    // So they do when a look-up that began before the logon ends after it.
    const ADObject joiner = findUserByADName("joiner");
    EXPECT_FALSE(isUnixObject(joiner));
    clock.advance(std::chrono::seconds(10));
    pac.GroupSids = {findGroupByADName("company").sid()};
    // The update works on a clone, so `joiner` stays as the look-up saw it before the logon.
    // Storing from that older state must not undo what the PAC has brought.
    updateUserFromPAC(joiner.clone(), pac, {.updateGroups = true}, PacStore::justUpdate,
                      defaultOps);
    storePrepared(dcCache(), joiner.clone(), joiner);
    EXPECT_TRUE(isUnixObject(findUserByADName("joiner")));
    // The logon may bring the same groups after the user himself has got a role.
    const ADObject norole = findUserByADName("norole");
    EXPECT_FALSE(isUnixObject(norole));
    editZones(R"(
role = ("CN=boxed,CN=AzRoleObjectContainer-SystemAuthorization,"
        "CN=SystemAuthorization,CN=Authorization,CN=global,OU=Zones,DC=corp,DC=test")
sam.modify_ldif(f"dn: {role}\nchangetype: modify\nadd: msDS-MembersForAzRole\n"
                f"msDS-MembersForAzRole: {account('norole').dn}"))");
    // The new role exists only in the directory so far. The load is forced and reads it from
    // there, so that the decision after it can take it into account.
    sam::loadSamAndReload({.force = true, .reloadFromAD = true});
    clock.advance(std::chrono::seconds(10));
    // The PAC repeats exactly the groups already known. The groups alone give no reason for a new
    // decision, but the changed roles do.
    pac.GroupSids.clear();
    for (const std::string& sid : valuesIn(norole, "_groupSidList"))
        pac.GroupSids.push_back(SID(sid));
    updateUserFromPAC(norole.clone(), pac, {.updateGroups = true}, PacStore::justUpdate,
                      defaultOps);
    storePrepared(dcCache(), norole.clone(), norole);
    EXPECT_TRUE(isUnixObject(findUserByADName("norole")));

    // Without directory and roles, the last decisions stand and no new one is made.
    const ADObject ann = findUserByName("ann"), boxed = findUserByName("boxed");
    stopAgent();
    goOffline();
    // Removes the stored roles too. Otherwise the restarted agent could still decide anew without
    // the directory.
    std::filesystem::remove("/var/velmorix/xr.cache");
    startAgent();
    for (const ADObject& user : {ann, boxed}) {
        user["_LoginShell"] = "/bin/sh";
        // Without this time the rights count as not decided, so `setShell` has to try again and
        // then fall back on what was stored.
        user.erase("_SysRightsAcquired");
        setShell(user, defaultOps);
    }
    EXPECT_EQ(ann.getString("_LoginShell"), "/bin/sh");
    EXPECT_EQ(boxed.getString("_LoginShell"), RESTRICTED_SHELL);

    // It is no longer recorded whether ann had a full shell. The doubt leads to the restricted
    // one, although she had /bin/sh a moment ago.
    ann.erase(SANDBOXED_ATTRIBUTE);
    setShell(ann, defaultOps);
    EXPECT_EQ(ann.getString("_LoginShell"), RESTRICTED_SHELL);
    ann.erase("_SysRights");
    EXPECT_THROW(isUserVisible(ann, defaultOps), ZORVException);
}

TEST_F(Access, GroupsThatArriveLateBringNoFormerShellBack) {
    ShiftedClock clock;
    startAgent("web");
    const auto shell = [] { return findUserByUnixName("bob").getString("_LoginShell"); };
    EXPECT_EQ(shell(), "/bin/sh");
    // The copy from which the background has begun to fetch the groups.
    const ADObject former = dcCache().fetch(findUserByUnixName("bob").guid());
    editZones(R"py(
dn = "CN=bob,CN=Users,CN=web,OU=Zones,DC=corp,DC=test"
sam.modify_ldif(f"dn: {dn}\nchangetype: modify\nadd: keywords\nkeywords: shell:/bin/rbash"))py");
    clock.advance(std::chrono::hours(2));
    findUserByUnixName("bob", refreshOps);
    // The groups are attached to the copy from before the change, which still has /bin/sh. Storing
    // that copy as a whole would bring the old shell back, so only what was fetched may reach the
    // cache.
    fetchGroups(former, defaultOps | CacheOps::forced);
    EXPECT_EQ(shell(), "/bin/rbash");
    editZones(R"py(
dn = "CN=bob,CN=Users,CN=web,OU=Zones,DC=corp,DC=test"
sam.modify_ldif(f"dn: {dn}\nchangetype: modify\ndelete: keywords\nkeywords: shell:/bin/rbash"))py");
}

// Each time another thread writes to the cached copy while a look-up decides the user's shell.
TEST_F(Access, LookUpsKeepWhatIsLearnedMeanwhile) {
    withAccounts("user('lou'); join('company', 'lou')");
    editZones("user_profile('lou', 'lou', 8200, 'web', gid=40004)");
    ShiftedClock clock;
    startAgent("web");
    const Guid lou = findUserByUnixName("lou").guid();
    // Plays the other thread: it changes a single attribute of the cached user and leaves the rest
    // alone. An empty value removes the attribute.
    const auto write = [&](const char* name, const char* value) {
        const ADObject user = dcCache().fetch(lou);
        user[name] = value;
        if (!*value) user.erase(name);
        dcCache().storeUpdateAttrs(user, {name}, ZorvCache::Indexes::keep);
    };
    const auto lookUp = std::this_thread::get_id();
    std::function<void()> meanwhile;
    // Replaces the function that decides shells with one that first lets the other write happen.
    // At that point the look-up has already read the user and has not yet stored him.
    setShellSlot().fill([&](const ADObject& user, CacheOps ops) {
        // The background decides shells too.
        if (std::this_thread::get_id() == lookUp && meanwhile)
            std::async(std::launch::async, std::exchange(meanwhile, {})).get();
        setShell(user, ops);
    });
    const auto hash = [&] { return dcCache().fetch(lou).getString("_passwordHash"); };

    // A first logon, one after a change of the password, and that change.
    for (const char* news : {"first", "second", ""}) {
        for (const bool isPartial : {false, true}) {
            // Sets the state before the news: nothing before "first", "first" before "second", and
            // "second" before the removal. So each round really changes the value.
            write("_passwordHash", *news == 's' ? "first" : *news ? "" : "second");
            if (isPartial) {
                // The groups that the last look-up has sent for would complete the user too.
                awaitBackgroundWork();
                write("_PartialUserInfo", "true");
            } else {
                // After two hours the entry is too old, which makes the next look-up decide the
                // shell again. The other way to get there is the mark of a partial user.
                clock.advance(std::chrono::hours(2));
            }
            meanwhile = [&] { write("_passwordHash", news); };
            findUserByUnixName("lou");
            // An empty function proves that the look-up did pass through the slot. Without this
            // check a look-up that simply used the cache would pass unnoticed.
            EXPECT_FALSE(meanwhile);
            EXPECT_EQ(hash(), news) << isPartial;
        }
    }

    clock.advance(std::chrono::hours(2));
    meanwhile = [&] {
        clock.advance(std::chrono::seconds(2));
        // 514 is 512 for a normal account plus 2 for a disabled one. The logon learns of this in
        // the middle of the look-up, and what it learns must still be there afterwards.
        withAccounts("change('lou', 'userAccountControl', '514')");
        EXPECT_EQ(logOn("lou"), result::ACCOUNT_DISABLED);
    };
    findUserByUnixName("lou");
    EXPECT_EQ(mapKrbRevokedError(findUserByUnixName("lou")).code, result::ACCOUNT_DISABLED);
    // The replacement refers to local variables of this test, so it must not outlive them.
    setShellSlot().fill(setShell);
}

TEST_F(Access, ANewRoleMakesAUserKnownAtTheSecondLookUp) {
    editZones(R"py(
add_user("gus")
user_profile("gunther", "gus", 31050, "web", gid=40001))py");
    // Turns off the refresh of groups by the look-up of a user, so the new membership has to
    // arrive in another way.
    configure("quorad.user.trigger.group.refresh: false");
    ShiftedClock clock;
    startAgent("web");
    const auto isKnown = [] { return isUnixObject(findUserByUnixName("gunther")); };
    EXPECT_FALSE(isKnown());
    editZones("sam.add_remove_group_members('company', ['gus'])");
    clock.advance(std::chrono::minutes(65));
    // The result doesn't matter here. This look-up only meets the expired entry and sends for the
    // groups, which the background then fetches.
    isKnown();
    awaitBackgroundWork();
    EXPECT_TRUE(isKnown());
}

TEST_F(Access, OfflineTheShellFollowsTheTimesOfRoles) {
    // `file_time` counts in units of 100 nanoseconds from 1601, hence the 11644473600 seconds up
    // to 1970 and the factor 10**7. The hours are relative to now: "morning" has the shell role
    // from 1 to 3, "night" from -1 to 1. "trainee" has the same hours as "night" and a restricted
    // role that lasts. "sailor" has a role only through the group crew.
    editZones(R"(
import time
STORE = "CN=SystemAuthorization,CN=Authorization,CN=global,OU=Zones,DC=corp,DC=test"
FOREVER = 1000
def file_time(hours):
    return int((time.time() + 3600 * hours + 11644473600) * 10**7)
for name, rights in ("shell", 11), ("restricted", 3):
    sam.add({"dn": f"CN={name},CN=AzTaskObjectContainer-SystemAuthorization,{STORE}",
             "objectClass": "msDS-AzTask", "msDS-AzTaskIsRoleDefinition": "TRUE",
             "msDS-AzApplicationData": f"sysrights={rights}|visible=true"})
def assign(holder, role, start, end, kind="u"):
    sam.add({"dn": f"CN={holder} {role},CN=AzRoleObjectContainer-SystemAuthorization,{STORE}",
             "objectClass": "msDS-AzRole", "msDS-MembersForAzRole": str(account(holder).dn),
             "msDS-AzApplicationData": f"ptype={kind}|start={file_time(start)}|end={file_time(end)}",
             "msDS-TasksForAzRole": f"CN={role},CN=AzTaskObjectContainer-SystemAuthorization,{STORE}"})
add_group("crew")
for number, (name, *groups) in enumerate([("morning",), ("upgraded",), ("night",), ("trainee",),
                                          ("dawn",), ("dusk",), ("sailor", "crew")]):
    add_user(name, *groups)
    user_profile(name, name, 8100 + number, "web", gid=40004)
assign("dawn", "shell", 1, 3)
assign("dusk", "shell", -1, 1)
assign("crew", "shell", -1, FOREVER, "g")
assign("morning", "shell", 1, 3)
assign("upgraded", "shell", 1, 3)
assign("night", "shell", -1, 1)
assign("trainee", "shell", -1, 1)
assign("trainee", "restricted", -1, FOREVER)
)");
    ShiftedClock clock;
    startAgent("web");
    ASSERT_EQ(sam::loadSamAndReload({.force = true, .reloadFromAD = true}),
              sam::LoadResult::installed);
    const auto shellsOf = [](const Texts& names) {
        Texts found;
        for (const std::string& name : names)
            found.push_back(findUserByUnixName(name).getString("_LoginShell"));
        return joinStrings(found, " ");
    };
    const auto shells = [&] { return shellsOf({"morning", "upgraded", "night", "trainee"}); };
    const auto shellsOfListed = [&] { return shellsOf({"dawn", "dusk", "sailor"}); };
    EXPECT_EQ(shells(), "/bin/false /bin/false /bin/sh /bin/sh");

    // The domain is lost before the background has fetched the groups of users who were listed.
    std::promise<void> isLost;
    // The future is shared because the task must be copyable to be queued.
    const auto wait = [lost = isLost.get_future().share()] { lost.wait(); };
    // Blocks the second queue, so the fetches of groups that the listing asks for must wait behind
    // this task.
    postEvent("Wait", {}, wait, /*deDup=*/false, /*periodic=*/false, "bg-SECOND");
    SessionData listing;
    while (!listing.nextItem(DSObjectType_User).isNull()) continue;
    EXPECT_EQ(shellsOfListed(), "/bin/false /bin/sh /bin/sh");
    // Confirms the situation that the test needs: the role of sailor comes through a group, and
    // his groups have not been stored.
    EXPECT_FALSE(groupsAreKnown(findUserByUnixName("sailor")));

    // An earlier version has stored neither of these.
    const ADObject upgraded = findUserByUnixName("upgraded");
    for (const char* name : {"_UserRealShell", "_ShellExpireTime"}) upgraded.erase(name);
    dcCache().update(upgraded);

    goOffline();
    // This comes after `goOffline`, so the waiting fetches now run without a directory and fail.
    // It must also come before the next line, which would otherwise wait for the blocked queue for
    // ever.
    isLost.set_value();
    awaitBackgroundWork();

    // Two hours on, the roles from 1 to 3 have begun and those from -1 to 1 have ended. morning
    // and dawn get a shell, night and dusk lose it, and trainee keeps the restricted one. upgraded
    // has nothing stored from which the change could be told, so he stays refused.
    clock.advance(std::chrono::hours(2));
    EXPECT_EQ(shells(), std::string("/bin/sh /bin/false /bin/false ") + RESTRICTED_SHELL);
    EXPECT_EQ(shellsOfListed(), "/bin/sh /bin/false /bin/sh");
    // At four hours the roles of morning and dawn have ended as well. What lasts are the roles of
    // trainee and of crew.
    clock.advance(std::chrono::hours(2));
    EXPECT_EQ(shells(), std::string("/bin/false /bin/false /bin/false ") + RESTRICTED_SHELL);
    EXPECT_EQ(shellsOfListed(), "/bin/false /bin/false /bin/sh");

    // dusk's own role is over, but crew has one that runs for 1000 hours. Back online, the stored
    // times must not stand in the way of this new decision.
    editZones(R"(sam.add_remove_group_members("crew", ["dusk"], True))");
    goOnline();
    EXPECT_EQ(shellsOfListed(), "/bin/false /bin/sh /bin/sh");
}

}  // namespace
}  // namespace zorv
