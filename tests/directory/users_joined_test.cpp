// Finds the Unix users and groups of the sample zones.
#include <fstream>

#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/file_time.h"
#include "base/membership/validate.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/users/computer_helper.h"
#include "base/users/computers.h"
#include "base/zones/hierarchy.h"
#include "tests/agent_console/account_entries.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/zone_editing.h"

namespace zorv {
namespace {

using testing::StartsWith;

// Commands of the console, and the entry that each of them prints; none for "not found".
struct Question {
    std::vector<std::string> commands;
    std::string entry;
};

class Users : public SampleAgentTest {
protected:
    // A new process answers the questions, and another one does when the controller is gone.
    void expectOnlineAndOffline(const std::vector<Question>& questions) {
        std::string commands, expected;
        for (const auto& [ways, entry] : questions)
            for (const std::string& command : ways) {
                commands += command + "\n";
                expected += entry.empty() ? "not found\n" : entry + "\nok\n";
            }
        EXPECT_EQ(askConsole(commands), expected);
        goOffline();
        EXPECT_EQ(askConsole(commands), expected);
        EXPECT_THAT(askConsole("user stranger\n"), StartsWith("error "));
    }

    static std::string askConsole(const std::string& commands) {
        std::ofstream("/tmp/commands") << commands;
        return outputOf(AGENT_CONSOLE " </tmp/commands");
    }

    static std::string accountOf(const ADObject& object) {
        return isUsable(object) ? object.getString("sAMAccountName") : "nobody at all";
    }
};

TEST_F(Users, AreFoundByEveryNameInAClassicZone) {
    editZones(R"(
add_user("pat"); user_profile("patty", "pat", 5000, gid=5000)
add_user("hidden"); user_profile("company", "hidden", 5001, gid=5001))");
    expectOnlineAndOffline({
        {{"user ann", "uid 10001"}, "ann:x:10001:20001:Ann in the zone:/home/ann:/bin/bash"},
        {{"user cy@corp.test", "user cy.cooper@corp.test", "user CORP\\cy", "user corp+CY",
          "user corp.test/Staff/cy", "user CN=cy,OU=Staff,DC=corp,DC=test", "user \"Cy Cooper\"",
          "user cy", "uid 10003"},
         "cy:x:10003:20002:Cy Cooper:/home/cy:/bin/bash"},
        {{"uid 10004", "user dee"}, "dee:x:10004:20003:Dee Dyer:/home/dee:/bin/false"},
        {{"group staff", "gid 20001", "group STAFF@corp.test", "group CORP\\staff",
          "group corp.test/Staff/staff"},
         "staff:x:20001:ann,bob,cy"},
        {{"gid 5000", "group patty"}, "patty:x:5000:patty"},
        {{"user pat", "user patty"}, "patty:x:5000:5000:-:/home:/bin/sh"},
        {{"user eve", "user nosuch", "uid 77777", "group nosuch", "gid 77777", "gid 5001",
          "gid 10001", "group ann", "group \"Domain Users\""},
         ""},
    });
}

TEST_F(Users, AreFoundByEveryNameInAHierarchicalZone) {
    joinZone("web");
    expectOnlineAndOffline({
        {{"user ann", "uid 30001"}, "ann:x:30001:40001:Ann of the world:/srv/web/ann:/bin/dash"},
        {{"uid 33002", "user bob"}, "bob:x:33002:42002:Bob Baker:/home/bob:/bin/sh"},
        {{"user cooper", "user cy", "user cy.cooper@corp.test", "user CORP\\cy",
          "user corp.test/Staff/cy", "uid 31003"},
         "cooper:x:31003:31003:Cy of Europe:/home/cooper:/bin/bash"},
        {{"group cooper", "gid 31003"}, "cooper:x:31003:cooper"},
        {{"gid 40004", "group sysadmins", "group admins", "group corp.test/Staff/admins"},
         "sysadmins:x:40004:ann"},
        {{"group developers", "gid 42002"}, "developers:x:42002:bob,cooper"},
        {{"uid 30002", "gid 40002", "user user0001", "user user0002", "user eve"}, ""},
    });
}

TEST_F(Users, KeepNothingOfAnAccountWhoseNameAndUidTheyGet) {
    editZones(R"(add_user("sam", "admins"); user_profile("sam", "sam", 6000))");
    ShiftedClock clock;
    configure("quorad.cache.expires: 60\n");
    startAgent();
    const auto isAdmin = [](const ADObject& user) {
        return IsUserInGroup({"admins"}, user, ListEffect::refuses) ||
               validateUserGroup(user, {"admins"}, GroupKind::either, defaultOps);
    };
    const ADObject former = findUserByName("sam");
    EXPECT_EQ(groupEntryByName("admins"), "admins:x:20004:ann,sam");
    EXPECT_TRUE(validateUserGroup(former, {"admins"}, GroupKind::either, defaultOps));

    editZones(R"(
change(account("sam").dn, sAMAccountName="samuel")
sam.rename(account("samuel").dn, "CN=samuel," + STAFF)
sam.delete(profile_dn("User", "sam")); user_profile("samuel", "samuel", 6001)
add_user("sam"); user_profile("sam", "sam", 6000))");
    clock.advance(std::chrono::seconds(70));

    for (const bool online : {true, false}) {
        if (!online) goOffline();
        for (const ADObject& user : {findUserByName("CORP\\sam"), findUserByUID(6000),
                                     findUserByName("sam"), findUserByName("sam@corp.test")}) {
            ASSERT_THAT(passwdEntry(user), StartsWith("sam:x:6000:")) << online;
            EXPECT_NE(user.guid(), former.guid());
            EXPECT_FALSE(isAdmin(user)) << online;
        }
        for (const ADObject& user : {findUserByName("samuel"), findUserByUID(6001)}) {
            ASSERT_THAT(passwdEntry(user), StartsWith("samuel:x:6001:")) << online;
            EXPECT_EQ(user.guid(), former.guid());
            EXPECT_TRUE(isAdmin(user));
        }
    }
}

TEST_F(Users, StayWholeWhenTheyAreSearchedByCanonicalName) {
    startAgent();
    const ADObject ann = findUserByName("ann");
    ann["_passwordHash"] = "secret";
    dcCache().update(ann);
    EXPECT_FALSE(isUsable(findUserByName("corp.test/nowhere/ann")));
    EXPECT_EQ(passwdEntryByName("corp.test/Staff/ann"), passwdEntry(ann));
    EXPECT_EQ(groupEntryByName("corp.test/nowhere/staff"), "");
    goOffline();
    EXPECT_EQ(passwdEntryByName("ann"), passwdEntry(ann));
    EXPECT_EQ(findUserByName("ann").getString("_passwordHash"), "secret");
}

TEST_F(Users, AreUnknownInAnOutageOnceTheControllerHasDeniedThem) {
    editZones(R"(add_user("kim"); user_profile("ukim", "kim", 8300))");
    ShiftedClock clock;
    configure("quorad.cache.expires: 60\n");
    startAgent();
    const ADObject kim = findUserByName("ukim");
    ASSERT_TRUE(isUsable(kim));
    editZones(R"(sam.delete(profile_dn("User", "ukim")); sam.delete(account("kim").dn))");
    clock.advance(std::chrono::seconds(70));
    EXPECT_FALSE(isUsable(findUserByName("kim@corp.test")));
    goOffline();
    EXPECT_FALSE(isUsable(dcCache().fetch(kim.guid())));
}

TEST_F(Users, GetNoRootAndNoSecondLineFromAZone) {
    const std::string nobody = "nobody:x:4294967294:4294967294:-:/home:/bin/sh";
    const struct {
        std::string profile, entry;
    } cases[] = {
        {"uid='0'", nobody},
        {"uid='00'", nobody},
        {"uid=' 0'", nobody},
        {"gid='0'", nobody},
        {"name='root'", nobody},
        {"uid='-0'", nobody},
        {"uid='+0'", ""},
        {"uid='0x0'", ""},
        {"uid='root'", ""},
        {"uid='4294967296'", ""},
        {"uid='040000000000'", ""},
        {"uid='18446744073709551616'", ""},
        {"gid='4294967296'", ""},
        {"uid='-1'", ""},
        {"name='a:b'", "a_b:x:7000:20001:-:/home:/bin/sh"},
        {"name='c', gecos='x\\nroot::0:0::/:', home='/:h', shell='/s\\r\\nh'",
         "c:x:7000:20001:x_root__0_0__/_:/_h:/s__h"},
    };
    std::string script = R"(
def hostile(owner, name=None, uid=7000, **items):
    add_user(owner); user_profile(name or owner, owner, uid, **items)
sam.newcomputer("box"); user_profile("box", "box$", 0)
sam.rename(profile_dn("User", "box"), profile_dn("Computer", "box"))
add_user("wheely"); user_profile("wheel", "wheely", 7100, gid=7100)
for owner, name, gid in [("g1", "~:SAM:ADMINS@CORP.TEST", 7201), ("g2", "admins@CORP.TEST", 7202),
                         ("g3", "corp.test/Staff/admins", 7203), ("g4", "zero", "0"),
                         ("g5", "huge", "4294967296"), ("g6", r"CORP\+admins", 7206),
                         ("g7", "company@CORP.TEST", 7207)]:
    add_group(owner); group_profile(name, owner, gid)
)";
    for (size_t i = 0; i < std::size(cases); ++i)
        script += VS("hostile('h%zu', %s)\n", i, cases[i].profile.c_str());
    editZones(script);
    startAgent();

    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(passwdEntryByName(VS("CORP\\h%zu", i)), cases[i].entry) << cases[i].profile;
    EXPECT_EQ(passwdEntryByName("box$"), nobody);
    EXPECT_FALSE(isUsable(findUserByUID(0)));
    EXPECT_EQ(passwdEntryByName("root"), "");

    EXPECT_EQ(groupEntryByName("CORP\\g1"), "~_SAM_ADMINS@CORP.TEST:x:7201:");
    for (const uint32_t gid : {7202, 7203, 7206, 7207})
        EXPECT_TRUE(isUsable(findGroupByGID(gid, PrivateGroups::include)));
    for (const char* name :
         {"admins", "admins@CORP.TEST", "CORP+admins", "corp.test/Staff/admins"}) {
        EXPECT_EQ(accountOf(findGroupByADName(name)), "admins") << name;
        EXPECT_EQ(accountOf(findGroupByName(name, PrivateGroups::include)), "admins") << name;
    }
    EXPECT_EQ(groupEntryByName("g4"), "nobody:x:4294967294:");
    for (const char* name : {"g5", "wheel"}) EXPECT_EQ(groupEntryByName(name), "") << name;
    for (const uint32_t gid : {0, 7100})
        EXPECT_FALSE(isUsable(findGroupByGID(gid, PrivateGroups::include))) << gid;

    // The group that has this directory name is not in the cache.
    goOffline();
    EXPECT_THROW(findGroupByName("company@CORP.TEST", PrivateGroups::include), ZORVException);
}

TEST_F(Users, HaveTheAccountStateThatTheControllerComputes) {
    constexpr unsigned PASSWORD_EXPIRED = 0x800000;
    const std::string computed = editZones(R"py(
import time
from samba.sd_utils import SDUtils
change("DC=corp,DC=test", maxPwdAge=str(-42 * 864000000000), lockoutDuration="-18000000000")
states = dict(normal=512, lasting=0x10200, due=512, locked=512, disabled=514, strict=512)
for name, flags in states.items():
    add_user(name)
    sam.setpassword("sAMAccountName=" + name, "Sample.pass1", name == "due")
    change(account(name).dn, userAccountControl=str(flags))
change(account("locked").dn, lockoutTime=str((int(time.time()) + 11644473600) * 10**7))
settings = "CN=strict,CN=Password Settings Container,CN=System,DC=corp,DC=test"
sam.add({"dn": settings, "objectClass": "msDS-PasswordSettings",
         "msDS-PSOAppliesTo": str(account("strict").dn), "msDS-PasswordSettingsPrecedence": "1",
         "msDS-MaximumPasswordAge": str(-7 * 864000000000), "msDS-LockoutThreshold": "4",
         "msDS-MinimumPasswordAge": str(-2 * 864000000000), "msDS-LockoutDuration": "-6000000000",
         "msDS-LockoutObservationWindow": "-6000000000", "msDS-MinimumPasswordLength": "8",
         "msDS-PasswordHistoryLength": "1", "msDS-PasswordComplexityEnabled": "FALSE",
         "msDS-PasswordReversibleEncryptionEnabled": "FALSE"})
SDUtils(sam).dacl_add_ace(settings, "(A;;RPLCLORC;;;AU)")
WANTED = ["msDS-UserPasswordExpiryTimeComputed", "msDS-User-Account-Control-Computed"]
for name in states:
    print(name, *(account(name, *WANTED)[attribute] for attribute in WANTED))
)py");
    ShiftedClock clock;
    startAgent();
    constexpr int64_t DAY = 86'400;
    const std::map<std::string, std::pair<int, int64_t>> stateAndMaxAge = {
        {"normal", {result::UNKNOWN_ERROR, 42 * DAY}},
        {"lasting", {result::UNKNOWN_ERROR, FOREVER}},
        {"due", {result::PASSWORD_EXPIRED, 0}},
        {"locked", {result::ACCOUNT_LOCKED, 42 * DAY}},
        {"disabled", {result::ACCOUNT_DISABLED, 42 * DAY}},
        {"strict", {result::UNKNOWN_ERROR, 7 * DAY}},
    };
    const std::vector<std::string> lines = tokenize(computed, "\n");
    ASSERT_EQ(lines.size(), stateAndMaxAge.size()) << computed;
    for (const std::string& line : lines) {
        SCOPED_TRACE(line);
        const std::vector<std::string> fields = tokenize(line, " ");
        const ADObject user = findUserByName(fields[0]);
        ASSERT_TRUE(isUsable(user));
        const unsigned flags = std::stoul(fields[2]);
        EXPECT_EQ(user.getString("_maxPwdAge"), fields[1]);
        EXPECT_EQ(accountLockedOut(user), (flags & UAC_LOCKED_OUT) != 0);
        EXPECT_EQ(passwordExpired(user), (flags & PASSWORD_EXPIRED) != 0);
        EXPECT_EQ(std::pair(mapKrbRevokedError(user).code, maxPwage(user)),
                  stateAndMaxAge.at(fields[0]));
    }
    const ADObject strict = findUserByName("strict");
    EXPECT_EQ(minPwage(strict), 2 * DAY);
    EXPECT_EQ(getLockoutBadCount(strict), 4);
    EXPECT_EQ(getLockoutDuration(strict), 600);

    // A new policy changes nothing in the account itself.
    editZones(R"(change("DC=corp,DC=test", maxPwdAge=str(-10 * 864000000000)))");
    clock.advance(std::chrono::seconds(10));
    const ADObject normal = findUserByName("normal", refreshOps);
    EXPECT_EQ(maxPwage(normal), 10 * DAY);
    EXPECT_EQ(normal["_maxPwdAgeDisplay"], normal["_maxPwdAge"]);

    // Neither does the end of its own password settings.
    editZones(
        R"(sam.delete("CN=strict,CN=Password Settings Container,CN=System,DC=corp,DC=test"))");
    const ADObject released = findUserByName("strict", refreshOps);
    EXPECT_EQ(maxPwage(released), 10 * DAY);
    EXPECT_EQ(getLockoutBadCount(released), 0);
}

// Whoever creates a computer account chooses its display name.
TEST_F(Users, KeepTheirDisplayNamesBesideComputers) {
    editZones(R"(
sam.add({"dn": "CN=evil,CN=Computers,DC=corp,DC=test", "objectClass": "computer",
         "sAMAccountName": "evil$", "displayName": "Ann Archer"}))");
    startAgent();
    EXPECT_EQ(accountOf(findUserByName("Ann Archer")), "ann");
    EXPECT_EQ(accountOf(findUserByName("evil")), "evil$");
}

TEST_F(Users, IncludeComputers) {
    startAgent();
    const ADObject host = findComputerByName("host1$");
    ASSERT_TRUE(isUsable(host));
    EXPECT_EQ(getSAMAcctWithDomain(host, "other"), "host1.CORP.TEST");
    EXPECT_FALSE(isUsable(findComputerByName("ann")));
    EXPECT_EQ(accountOf(findUserByADName("ann")), "ann");

    EXPECT_THAT(getComputerObjects(*dcBinding(), {host.dn()}), testing::IsEmpty());
    const ADObjectList found =
        getComputerObjects(*dcBinding(), {host.toString(), "S-1-5-21-1-2-3"});
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].guid(), host.guid());

    const ADObject inZone("CN=host1,CN=Computers,CN=classic,OU=Zones,DC=corp,DC=test");
    EXPECT_EQ(ComputerObjectHelper::getZoneContainer(inZone, *dcBinding()).getString("_ZoneGuid"),
              getZoneHierarchy()->zone().guid().toString());
    EXPECT_THROW(ComputerObjectHelper::getZoneContainer(host, *dcBinding()), ZoneNotFoundException);
}

}  // namespace
}  // namespace zorv
