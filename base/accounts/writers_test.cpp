// From profiles to lines.

#include <shadow.h>

#include "base/accounts/always_permitted.h"
#include "base/accounts/profile_helper.h"
#include "base/accounts/test_accounts.h"
#include "base/accounts/zone_accounts.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/exception.h"
#include "base/foundation/file_stamp.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using State = LocalAccountState;
using Shadow = LocalAccountFiles::Shadow;

const std::string ROOT = "root:x:0:0:root:/root:/bin/bash\n";
const std::string ODD_LINES = std::string("\n# a remark\r\n+\nshort:x:7:7\n\0\xff\n", 30);

ADObject profileOf(const std::map<std::string, std::string>& values) {
    ADObject profile;
    for (const auto& [name, value] : values) profile[name] = value;
    return profile;
}

ADObject userProfile(const std::string& name, std::map<std::string, std::string> values = {}) {
    values.insert({{"_UnixName", name},
                   {"_Uid", "500"},
                   {"_Gid", "100"},
                   {"_HomeDirectory", "/tmp"},
                   {"_LoginShell", "/bin/sh"},
                   {"_State", "1"}});
    return profileOf(values);
}

class Writers : public AccountFilesTest {
protected:
    void add(const LocalUser& user) { m_zone.users[user.name] = user; }
    UpdateOutcome update(StrictMode strict = {}, Shadow shadow = Shadow::yes) {
        return updateLocalFiles(LocalAccountFiles(shadow), m_zone, strict);
    }
    void expectSecondRunIdle(StrictMode strict = {}, Shadow shadow = Shadow::yes) {
        const auto stamps = [] {
            return std::vector{stampOf(PASSWD_PATH), stampOf(SHADOW_PATH), stampOf(GROUP_PATH),
                               stampOf("/etc/gshadow")};
        };
        const auto before = stamps();
        takeEvents();
        update(strict, shadow);
        EXPECT_TRUE(stamps() == before);
        EXPECT_THAT(takeEvents(), IsEmpty());
    }
    static ZoneAccounts select(const ADObjectList& users, const ADObjectList& groups = {},
                               const sam::LocalAccountAssignments& roles = {{}, {}, {}, true}) {
        return selectZoneAccounts({.users = {.profiles = users, .complete = true},
                                   .groups = {.profiles = groups, .complete = true}},
                                  roles, LocalAccountFiles(Shadow::yes));
    }

    ZoneAccounts m_zone{.complete = true};
};

TEST_F(Writers, AddChangeLockAndRemoveUsers) {
    const std::string passwd = ROOT + "al:x:501:100::/tmp:/bin/old\n" + ODD_LINES +
                               "bo:x:502:100::/tmp:/bin/sh\ncy:x:503:100::/tmp:/bin/sh\n"
                               "al:x:9:9:::\ncy:x:9:9:::\ntwin:x:8:8:::\ntwin:x:8:8:::";
    setFiles(passwd,
             "root:R:1:2:3:4:::\nal:!!A:5:0:99:7:1:2:\nbo:B:6::::::\nold:5:fields:a:b\ncy:C:7::::::"
             "\nbo:B2:::::::\n",
             "");
    fs::permissions(SHADOW_PATH, fs::perms(0640));
    add(zoneUser("al", 501));
    add(zoneUser("bo", 502, State::disabled));
    add(zoneUser("cy", 503, State::removed));
    add(zoneUser("di", 504, State::disabled));
    add(zoneUser("ed", 505));
    add(zoneUser("gone", 506, State::removed));

    const UserChanges changes = update().changes;
    EXPECT_EQ(
        readFile(PASSWD_PATH),
        ROOT + ODD_LINES +
            "twin:x:8:8:::\ntwin:x:8:8:::\nal:x:501:100::/tmp:/bin/sh\nbo:x:502:100::/tmp:/bin/sh\n"
            "ed:x:505:100::/tmp:/bin/sh\ndi:x:504:100::/tmp:/bin/sh\n");
    EXPECT_EQ(readFile(SHADOW_PATH),
              "root:R:1:2:3:4:::\nold:5:fields:a:b\nal:A:5:0:99:7:1:2:\nbo:!B:6::::::\ned:!:::::::"
              "\ndi:!:::::::\n");
    EXPECT_EQ(readFile("/etc/passwd.pre_vxq"), passwd);
    for (const char* path : {SHADOW_PATH, "/etc/shadow.pre_vxq"})
        EXPECT_EQ(fs::status(path).permissions(), fs::perms(0640));
    EXPECT_THAT(takeEvents(), ElementsAre("300 cy", "100 ed", "200 di", "500 al", "400 bo"));
    EXPECT_THAT(changes.added, ElementsAre("ed"));
    EXPECT_THAT(changes.locked, ElementsAre("bo", "di"));
    EXPECT_THAT(changes.unlocked, ElementsAre("al"));
    EXPECT_THAT(changes.removed, ElementsAre("cy"));
    expectSecondRunIdle();
}

// The C library accepts a shadow line of five fields, and takes the first line of a name.
TEST_F(Writers, DisableAUserWhoseShadowLineIsShort) {
    setFiles(ROOT + "old:x:501:100::/tmp:/bin/sh\n", "old:HASH:1:0:99\nroot:*:1::::::\n", "");
    add(zoneUser("old", 501, State::disabled));
    EXPECT_THAT(update().changes.locked, ElementsAre("old"));
    EXPECT_EQ(readFile(SHADOW_PATH), "root:*:1::::::\nold:!:::::::\nold:HASH:1:0:99\n");
    const spwd* entry = getspnam("old");
    EXPECT_STREQ(entry ? entry->sp_pwdp : "none", "!");
    expectSecondRunIdle();
}

TEST_F(Writers, KeepPasswordsInPasswdWithoutAShadowFile) {
    setFiles("al:!A:501:100::/tmp:/bin/sh\nbo:B:502:100::/tmp:/bin/sh\n", "untouched", "");
    add(zoneUser("al", 501));
    add(zoneUser("bo", 502, State::disabled));
    add(zoneUser("cy", 503));
    update({}, Shadow::no);
    EXPECT_EQ(
        readFile(PASSWD_PATH),
        "al:A:501:100::/tmp:/bin/sh\nbo:!B:502:100::/tmp:/bin/sh\ncy:!:503:100::/tmp:/bin/sh\n");
    EXPECT_THAT(takeEvents(), ElementsAre("500 al", "400 bo", "100 cy"));
    expectSecondRunIdle({}, Shadow::no);
}

TEST_F(Writers, NeverLeaveAPasswordFieldEmpty) {
    setFiles("bo:HASH:502:100::/tmp:/bin/sh\n", "", "");
    Props().setProperty("quorad.local.account.disabled.user.shadow.prefix", "");
    add(zoneUser("al", 501));
    add(zoneUser("bo", 502, State::disabled));
    update();
    EXPECT_EQ(readFile(SHADOW_PATH), "al:!:::::::\nbo:!:::::::\n");
    EXPECT_THAT(readFile(PASSWD_PATH), testing::StartsWith("bo:x:"));
    expectSecondRunIdle();
}

TEST_F(Writers, AddChangeAndRemoveGroups) {
    setFiles(
        "", "",
        "ops:*:600:b,a\nroot:x:0:\nold:x:602:\nops:x:1:\nold:x:602:\n" + ODD_LINES.substr(0, 15));
    m_zone.groups = {{"ops", {"ops", State::enabled, true, "600", {"a", "b"}}},
                     {"new", {"new", State::enabled, true, "601"}},
                     {"old", {"old", State::removed, true}}};
    update();
    EXPECT_EQ(readFile(GROUP_PATH),
              "root:x:0:\n" + ODD_LINES.substr(0, 15) + "ops:x:600:a,b\nnew:x:601:\n");
    EXPECT_THAT(takeEvents(), ElementsAre("1100 old", "1100 old", "1000 new"));
    expectSecondRunIdle();
}

TEST_F(Writers, KeepTheGroupShadowInStep) {
    const std::string group = "own:x:600:former\nops:x:601:al,former\nold:x:602:former\n";
    const std::string gshadow = "own:!::former\nops:HASH:al:al,former\nold:!::former\nodd:!\n";
    setFiles(ROOT, "", group, gshadow);
    fs::permissions("/etc/gshadow", fs::perms(0640));
    m_zone.groups = {{"ops", {"ops", State::enabled, true, "601", {"al", "bo"}}},
                     {"new", {"new", State::enabled, true, "603", {"al"}}},
                     {"old", {"old", State::removed, true}}};
    m_zone.complete = false;
    update();
    EXPECT_EQ(readFile("/etc/gshadow"),
              "own:!::former\nold:!::former\nodd:!\nops:HASH:al:al,bo\nnew:!::al\n");
    m_zone.complete = true;
    update();
    EXPECT_EQ(readFile("/etc/gshadow"), "own:!::former\nodd:!\nops:HASH:al:al,bo\nnew:!::al\n");
    EXPECT_EQ(readFile("/etc/gshadow.pre_vxq"),
              "own:!::former\nold:!::former\nodd:!\nops:HASH:al:al,bo\nnew:!::al\n");
    for (const char* path : {"/etc/gshadow", "/etc/gshadow.pre_vxq"})
        EXPECT_EQ(fs::status(path).permissions(), fs::perms(0640));
    expectSecondRunIdle();

    update({.groups = true});
    EXPECT_EQ(readFile("/etc/gshadow"), "odd:!\nops:HASH:al:al,bo\nnew:!::al\n");
    expectSecondRunIdle({.groups = true});
}

// `sg` takes the members from /etc/gshadow.
TEST_F(Writers, LetNobodyEnterAGroupThatHeHasLeft) {
    setFiles(ROOT, "root:*:1::::::\n", "root:x:0:\nusers:x:100:\n", "root:*::\nusers:!::\n");
    outputOf(
        "groupadd -g 600 ops && groupadd -g 601 old && useradd -MN -d / -G ops,old former &&"
        "useradd -MN -d / -G ops al");
    const auto groupEnteredBy = [](const char* user) {
        return outputOf(
            VS("setpriv --reuid %s --regid users --init-groups sg ops -c 'id -gn' "
               "</dev/null 2>/dev/null || true",
               user));
    };
    const std::string CHECK = "{ grpck -r; pwck -rq; } 2>&1";
    ASSERT_EQ(groupEnteredBy("former"), "ops\n");
    ASSERT_EQ(outputOf(CHECK), "");

    LocalUser bo = zoneUser("bo", 502);
    add(bo);
    m_zone.groups = {{"ops", {"ops", State::enabled, true, "600", {"al", "bo"}}},
                     {"new", {"new", State::enabled, true, "602", {"bo"}}},
                     {"old", {"old", State::removed, true}}};
    update();
    EXPECT_EQ(groupEnteredBy("former"), "");
    EXPECT_EQ(groupEnteredBy("al"), "ops\n");
    EXPECT_EQ(outputOf(CHECK), "");

    add(zoneUser("former", 0, State::removed));
    m_zone.groups["new"] = {"new", State::removed, true};
    update();
    EXPECT_EQ(outputOf(CHECK), "");
}

TEST_F(Writers, RemoveOtherAccountsInStrictModeOnlyWithCompleteData) {
    const std::string passwd =
        ROOT + "toor:x:0:0:::\nbin:x:2:2:::\nshort:x:7:7\nspared:x:3:3:::\ncy:x:4:4:::\n";
    const std::string shadow =
        "root:R:::::::\ntoor:T:::::::\nbin:*:::::::\nshort:S:::::::\nspared:P:::::::\ncy:C:::::::"
        "\n";
    const std::string group = "root:x:0:\nbin:x:2:\nodd\n";
    setFiles(passwd, shadow, group);
    add(zoneUser("cy", 4, State::removed));
    m_zone.sparedUsers = {"spared"};

    m_zone.complete = false;
    update({true, true});
    EXPECT_EQ(readFile(PASSWD_PATH) + readFile(SHADOW_PATH) + readFile(GROUP_PATH),
              passwd + shadow + group);

    m_zone.complete = true;
    update({.users = true});
    EXPECT_EQ(readFile(PASSWD_PATH), ROOT + "toor:x:0:0:::\nshort:x:7:7\nspared:x:3:3:::\n");
    EXPECT_EQ(readFile(SHADOW_PATH),
              "root:R:::::::\ntoor:T:::::::\nshort:S:::::::\nspared:P:::::::\n");
    EXPECT_EQ(readFile(GROUP_PATH), group);
    update({.groups = true});
    EXPECT_EQ(readFile(GROUP_PATH), "root:x:0:\nodd\n");
    expectSecondRunIdle({true, true});
}

TEST_F(Writers, TellOfNoLockThatTheShadowFileDidNotTake) {
    setFiles("bo:x:502:100::/tmp:/bin/sh\n", "bo:B:::::::\n", "");
    add(zoneUser("bo", 502, State::disabled));
    const LocalAccountFiles files(Shadow::yes);
    fs::remove(SHADOW_PATH);
    const UpdateOutcome outcome = updateLocalFiles(files, m_zone, {});
    EXPECT_TRUE(outcome.failed);
    EXPECT_THAT(outcome.changes.locked, IsEmpty());
    EXPECT_THAT(takeEvents(), ElementsAre("101 File does not exist"));

    fs::create_directory(SHADOW_PATH);
    EXPECT_THROW(LocalAccountFiles{Shadow::yes}, SystemException);
    fs::remove(SHADOW_PATH);
}

TEST_F(Writers, GetNoProfileThatCouldAddALineOrAField) {
    setFiles(ROOT, "", "");
    const std::map<std::string, std::string> faults[] = {
        {{"_GECOS", "x\nevil::0:0::/:/bin/sh"}},
        {{"_HomeDirectory", "/a:b"}},
        {{"_LoginShell", std::string("/a\0b", 4)}},
        {{"_Uid", "4294967296"}},
        {{"_Uid", "0x10"}},
        {{"_Gid", "-1"}},
        {{"_UnixName", "+al"}},
        {{"_UnixName", "a,b"}},
        {{"_UnixName", "a:b"}, {"_State", "3"}},
    };
    for (const auto& fault : faults) {
        const ZoneAccounts zone = select({userProfile("al", fault), userProfile("bo")});
        EXPECT_EQ(zone.users.size(), 1u) << fault.begin()->second;
        EXPECT_TRUE(zone.hasRefusedProfile) << fault.begin()->second;
    }
    const ZoneAccounts zone = select(
        {},
        {profileOf({{"_UnixName", "g"}, {"_Gid", "5"}, {"_State", "1"}, {"_Members", "a\nb"}})});
    EXPECT_TRUE(zone.hasRefusedProfile && zone.groups.empty());
}

TEST_F(Writers, RemoveALeaverDespiteARefusedProfile) {
    const std::string own = ROOT + "own:x:501:100::/tmp:/bin/sh\n";
    setFiles(own + "leaver:x:502:100::/tmp:/bin/sh\n", "root:R:::::::\nleaver:L:::::::\n",
             "own:x:501:\nleavers:x:502:\n");
    m_zone = select({userProfile("nightly", {{"_GECOS", "Backup: nightly"}}),
                     userProfile("leaver", {{"_State", "3"}})},
                    {profileOf({{"_UnixName", "leavers"}, {"_State", "3"}})});
    update({true, true});
    EXPECT_EQ(readFile(PASSWD_PATH), own);
    EXPECT_EQ(readFile(SHADOW_PATH), "root:R:::::::\n");
    EXPECT_EQ(readFile(GROUP_PATH), "own:x:501:\n");
}

TEST_F(Writers, AcceptBlanksBetweenTheMembersOfAGroup) {
    setFiles(ROOT, "", "");
    const ADObject ops = profileOf({{"_UnixName", "ops"}, {"_Gid", "5"}, {"_State", "1"}});
    ops["_Members"] = ADAttribute::Values{"al", " bo ", " "};
    m_zone = select({}, {ops});
    update();
    EXPECT_EQ(readFile(GROUP_PATH), "ops:x:5:al,bo\n");
}

TEST_F(Writers, GetNoProfileThatTakesRootAway) {
    setFiles(ROOT + "toor:x:00:0:::\n", "", "");
    for (const char* name : {"root", "toor"})
        for (const auto& [uid, state] : {std::pair{"0", "2"}, {"0", "3"}, {"500", "1"}})
            EXPECT_THAT(select({userProfile(name, {{"_Uid", uid}, {"_State", state}})}).users,
                        IsEmpty());
    EXPECT_EQ(select({userProfile("root", {{"_Uid", "0"}})}).users.size(), 1u);
}

TEST_F(Writers, GetOnlyUsersWithAVisibleRole) {
    setFiles(ROOT, "", "wheel:x:10:listed\nold:x:11:former\n");
    Props().setProperty("quorad.user.name.max.exceed.disallow", "true");
    Props().setProperty("quorad.user.name.max.override", "8");
    const ZoneAccounts zone = select(
        {userProfile("named"), userProfile("numbered", {{"_Uid", "7"}}), userProfile("listed"),
         userProfile("primary", {{"_Gid", "600"}}), userProfile("former", {{"_Gid", "11"}}),
         userProfile("nobody"), userProfile("much_too_long", {{"_Uid", "7"}}),
         userProfile("unknown", {{"_Uid", "7"}, {"_State", "4"}})},
        {profileOf({{"_UnixName", "ops"}, {"_Gid", "600"}, {"_State", "1"}}),
         profileOf({{"_UnixName", "old"}, {"_State", "3"}})},
        {.groups = {"wheel", "ops", "old"}, .users = {"named"}, .uids = {"7"}});
    EXPECT_THAT(zone.users, ElementsAre(testing::Key("listed"), testing::Key("named"),
                                        testing::Key("numbered"), testing::Key("primary")));
    EXPECT_TRUE(zone.complete);
    EXPECT_THAT(zone.sparedUsers, ElementsAre("much_too_long", "unknown"));
}

TEST_F(Writers, AlwaysPermittedListNamesEachUserOnce) {
    setFiles(ROOT + "lp:x:7:10:::\n+::::::\nbin:x:2:2:::\n", "", "wheel:x:10:root,+\n");
    for (int i = 0; i < 10000; ++i) add(zoneUser(VS("u%05d", i), 20000 + i));
    m_zone.groups["users"] = {"users", State::enabled, true, "100"};
    const AccountMaps accounts(LocalAccountFiles(Shadow::yes), m_zone);

    ASSERT_TRUE(WriteAlwaysPermitLoginUsersFile(getAlwaysPermitLoginUsers(
        accounts, {.groups = {"wheel", "users"}, .users = {"root", "absent"}, .uids = {"0"}})));
    const std::string list = readFile("/etc/velmorix/share/apu.lst");
    EXPECT_THAT(list, testing::StartsWith("lp::::::\nroot::::::\nu00000::::::\n"));
    EXPECT_EQ(std::ranges::count(list, '\n'), 10002);
    EXPECT_EQ(fs::status("/etc/velmorix/share/apu.lst").permissions(), fs::perms(0644));
    EXPECT_THAT(getAlwaysPermitLoginUsers(accounts, {{}, {}, {}, true}), ElementsAre("+"));
}

TEST(ProfileHelper, MergesAndNamesProfiles) {
    auto& users = LocalAccountObjectHelper::forUsers();
    auto& groups = LocalAccountObjectHelper::forGroups();
    EXPECT_EQ(users.generateGuid("root").toString(), "6329d5b15835500ca92f3052a7569824");
    EXPECT_NE(groups.generateGuid("root"), users.generateGuid("root"));

    const ADObject near = profileOf({{"_UnixName", "ops"}, {"_Members", ""}});
    EXPECT_EQ(groups.missingRequiredAttrs(near), " _Gid _State");
    groups.mergeInheritableAttrs(near,
                                 profileOf({{"_Gid", "5"}, {"_State", "1"}, {"_Members", "al"}}));
    EXPECT_TRUE(groups.hasRequiredAttrs(near));
    EXPECT_TRUE(near["_Members"].empty());

    const ADObject user = userProfile("al");
    users.mergeInheritableAttrs(user, profileOf({{"_Maxage", "4"}}));
    EXPECT_THAT(setupExtendedAttrsEx(user, ExtAttrMap::aixUserAttrs()),
                ElementsAre(testing::Pair("_Maxage", "4")));
}

TEST(ProfileHelper, ReadsTheTimeOfAContainer) {
    const std::pair<const char*, int64_t> cases[] = {{"lastupdatetime:5,x:y,lastupdatetime:7", 7},
                                                     {"lastupdatetime=5", 0},
                                                     {"LastUpdateTime:5", 0}};
    for (const auto& [description, time] : cases)
        EXPECT_EQ(ParseContainerParam(profileOf({{"_dn", "CN=c"}, {"description", description}})),
                  time);
}

}  // namespace
}  // namespace zorv
