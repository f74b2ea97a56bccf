// The indexes of users and groups, profiles over several zones, and the way back from overrides.
#include <gtest/gtest.h>

#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/users/group_helper.h"
#include "base/users/override_list.h"
#include "base/users/startup.h"
#include "base/users/test_objects.h"
#include "base/users/user_helper.h"

namespace zorv {
namespace {

class HelpersTest : public testing::Test {
protected:
    void SetUp() override {
        configure("");
        std::filesystem::create_directories("/var/velmorix");
        startUsers();
        openCaches();
        dcCache().flush(ZorvCache::Force::yes);
    }
    void TearDown() override { closeCaches(); }

    static ADObject store(const std::string& category, const std::string& name,
                          const TestAttributes& attributes) {
        const ADObject object = testAccount(category, name, attributes);
        dcCache().store(object);
        return object;
    }

    UserObjectHelper& users = UserObjectHelper::instance();
    GroupObjectHelper& groups = GroupObjectHelper::instance();
};

TEST_F(HelpersTest, IndexesUsersByEveryName) {
    configure("quorad.cache.upn.index: true");
    const Guid ann =
        store("Person", "ann",
              {{"_UnixName", "annie"}, {"_Uid", "5000"}, {"userPrincipalName", "a@example.org"}})
            .guid();
    EXPECT_EQ(users.lookupID(5000), ann);
    EXPECT_EQ(users.indexOf("annie"), ann);
    EXPECT_EQ(users.indexOf("Annie"), Guid());
    EXPECT_EQ(users.indexOf("ANN@corp.test"), ann);
    EXPECT_EQ(users.indexOf("sAMAccountName", "Ann", "corp.test"), ann);
    EXPECT_EQ(users.indexOf("sAMAccountName", "ann", "other.test"), Guid());
    EXPECT_EQ(users.indexOf("userPrincipalName", "A@Example.org", ""), ann);

    configure(
        "quorad.preferred.login.domains: other.test corp.test\n"
        "quorad.cache.use.preferred.login.domains: true");
    EXPECT_EQ(users.indexOf("ann"), ann);
}

TEST_F(HelpersTest, LeavesTheKeysThatPassedToAnotherAccount) {
    const ADObject former = store("Person", "bob", {{"_UnixName", "bob"}, {"_Uid", "5000"}});
    const ADObject next = store("Person", "bob", {{"_UnixName", "bob"}, {"_Uid", "5000"}});
    const ADObject renamed = testAccount("Person", "robert", {{"_UnixName", "rob"}, {"_Uid", "6"}});
    renamed.setGuid(former.guid());
    EXPECT_TRUE(users.indexChanged(former, renamed));
    dcCache().store(renamed);

    EXPECT_EQ(users.lookupID(5000), next.guid());
    EXPECT_EQ(users.indexOf("bob"), next.guid());
    EXPECT_EQ(users.indexOf("bob@corp.test"), next.guid());
    EXPECT_EQ(users.indexOf("robert@corp.test"), former.guid());
}

TEST_F(HelpersTest, LetsNoOtherEntryTakeAnAccountsKey) {
    const ADObject ann = store("Person", "ann", {{"_UnixName", "ann"}});
    store("Person", "ann", {{"_UnixName", "second"}, {"_AltKey", Guid::generate().toString()}});
    store("Computer", "ann", {{"_negativeResponse", "TRUE"}});
    EXPECT_EQ(users.indexOfAccount("ann", "corp.test"), ann.guid());

    const std::string canonical = "corp.test/Staff/admins";
    const ADObject admins = store("Group", "admins", {{"canonicalName", canonical}});
    store("Group", "evil", {{"_UnixName", "~:SAM:ADMINS@CORP.TEST"}});
    store("Group", "worse", {{"_UnixName", canonical}});
    EXPECT_EQ(groups.indexOfAccount("admins", "corp.test"), admins.guid());
    EXPECT_EQ(groups.indexOf(canonical), admins.guid());
}

TEST_F(HelpersTest, WalksOverEachUnixGroupOnce) {
    store("Group", "b", {{"_UnixName", "beta"}, {"_Gid", "1"}, {"canonicalName", "corp.test/b"}});
    store("Group", "a", {{"_UnixName", "alpha"}, {"_Gid", "2"}});
    store("Group", "plain", {{"canonicalName", "corp.test/plain"}});
    store("Group", "", {{"_UnixName", "absent"}, {"_negativeResponse", "TRUE"}});

    std::string key, names;
    for (ADObject group = groups.getFirstByName(key); !group.isNull();
         group = groups.getNextByName(key))
        names += group.getString("_UnixName") + " ";
    for (ADObject group = groups.getFirstByID(key); !group.isNull();
         group = groups.getNextByID(key))
        names += group.getString("_UnixName") + " ";
    EXPECT_EQ(names, "alpha beta beta alpha ");
}

TEST_F(HelpersTest, InheritsWhatAProfileLacks) {
    const ADObject user = testUser({{"_UnixName", "ann"}, {"_Uid", "1"}});
    EXPECT_EQ(users.missingRequiredAttrs(user), " _HomeDirectory _LoginShell _Gid");
    EXPECT_FALSE(users.mergeInheritableAttrs(user, testUser({{"_Uid", "2"}, {"_Gid", "3"}})));

    const ADObject parent =
        testUser({{"_HomeDirectory", "/h"}, {"_LoginShell", "/s"}, {"_Maxage", "8"}});
    EXPECT_TRUE(users.mergeInheritableAttrs(user, parent));
    EXPECT_TRUE(users.hasRequiredAttrs(user));
    EXPECT_EQ(valuesOf(user, {"_Uid", "_Gid", "_HomeDirectory", "_Maxage"}), "1 3 /h -");

    configure("aix.user.inherit.attrs: true");
    EXPECT_FALSE(users.mergeInheritableAttrs(user, parent));
    EXPECT_EQ(user.getString("_Maxage"), "8");

    user["_Uid"] = "4294967296";
    EXPECT_FALSE(users.hasRequiredAttrs(user));

    const ADObject withoutShell = testUser({{"_UnixName", "bob"},
                                            {"_Uid", "2"},
                                            {"_Gid", "3"},
                                            {"_HomeDirectory", "/h"},
                                            {"_ZoneVisible", "1"},
                                            {"_SysRights", "1"}});
    EXPECT_FALSE(users.hasRequiredAttrs(withoutShell));
    configure("nss.shell.nologin:");
    EXPECT_TRUE(users.hasRequiredAttrs(withoutShell));
}

TEST_F(HelpersTest, ExpiresEachListOfMembersByItsOwnAge) {
    ShiftedClock clock;
    const ADObject group = testAccount("Group", "staff");
    group["_MembershipAcquired"] = wallSeconds();
    EXPECT_FALSE(groups.expiredMembers(group, defaultOps, MemberSide::directory));
    EXPECT_TRUE(groups.expiredMembers(group, defaultOps, MemberSide::unixNames));

    clock.advance(std::chrono::minutes(10));
    EXPECT_FALSE(groups.expiredMembers(group, defaultOps, MemberSide::directory));
    EXPECT_TRUE(groups.expiredMembers(group, CacheOps::forced, MemberSide::directory));
    for (const char* setting : {"group: 5m", "group.membership: -1"}) {
        configure(std::string("quorad.cache.expires.") + setting);
        EXPECT_TRUE(groups.expiredMembers(group, defaultOps, MemberSide::directory)) << setting;
    }
}

TEST(OverrideList, LeadsBackFromNamesAndIds) {
    std::vector<OverrideEntry> list;
    for (const char* text : {"-gone", "+a:gone", "+@staff:team::70", "+jsmith:johnny:secret:5000",
                             "+hex:::0x10", "plain:p::80", "+bad:::l001", "+admin:::0"})
        list.push_back(parseOverrideEntry(text));

    for (const auto& [name, alias] : {std::pair("johnny", "jsmith"),
                                      {"gone", "gone"},
                                      {"team", "team"},
                                      {"p", "p"},
                                      {"jsmith", "jsmith"}})
        EXPECT_EQ(OverrideAlias(list, name), alias);
    for (const auto& [id, alias] :
         {std::pair(5000U, "jsmith"), {16, "hex"}, {70, ""}, {80, ""}, {0, "admin"}})
        EXPECT_EQ(OverrideAlias(list, id), alias) << id;
    EXPECT_EQ(list[3].shown, "+jsmith:johnny:*:5000");
}

}  // namespace
}  // namespace zorv
