// The zones without extension objects, automatic and SFU, on a host whose domain trusts another
// forest.
#include "base/agent/ageing.h"
#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/unix_groups.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/attributes.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/unix_entries.h"

namespace zorv {
namespace {

class AutoZoneWithTrust : public SampleAgentTest {
protected:
    ~AutoZoneWithTrust() override { stopAgent(); }

    ShiftedClock m_clock;
};

TEST_F(AutoZoneWithTrust, KeepsNamesakesApart) {
    const SID foreign(addForeignUser("ann"));
    startAgent("auto");
    const ADObject namesake = findUserByName("ann@other.test");
    EXPECT_EQ(namesake.getString("_UnixName"), "other+ann");
    EXPECT_EQ(findUserByUnixName("other+ann").sid(), foreign);

    for (const CacheOps ops : {CacheOps::store, defaultOps}) {
        EXPECT_THAT(
            checkedListing(DSObjectType_User, ops),
            testing::IsSupersetOf({"ann", "other+ann", "administrator", "other+administrator"}));
        EXPECT_EQ(findUserByUnixName("ann").dn(), "CN=ann,OU=Staff,DC=corp,DC=test");
    }
    EXPECT_THAT(checkedListing(DSObjectType_Group),
                testing::IsSupersetOf({"domain_users", "other+domain_users"}));
}

// The other forest's administrators choose the names there.
TEST_F(AutoZoneWithTrust, AdmitsNoNamesakeOfAListedUser) {
    for (const char* name : {"cy", "rhea"}) addForeignUser(name);
    // The missing user keeps the list from being looked up once and for all.
    configure("auto.schema.allow.users: cy, rhea, nobody-there");
    startAgent("auto");
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_FALSE(isUnixObject(findUserByName("cy@other.test")));
    EXPECT_EQ(findUserByName("rhea@other.test").getString("_UnixName"), "rhea");
    EXPECT_EQ(findUserByName("cy").getString("_UnixName"), "cy");
    withAccounts("user('rhea')");
    m_clock.advance(std::chrono::hours(2));
    EXPECT_FALSE(isUnixObject(findUserByName("rhea@other.test")));
}

TEST_F(AutoZoneWithTrust, GivesNobodyTheIdOfAForeignUserWithTheSameGuid) {
    addForeignTwin("gil", "CN=ann,OU=Staff,DC=corp,DC=test");
    startAgent("auto");
    const std::string uid = findUserByName("ann").getString("_Uid");
    dcCache().flush(ZorvCache::Force::yes);
    const ADObject gil = findUserByName("gil@other.test");
    EXPECT_TRUE(isUnixObject(gil));
    EXPECT_NE(gil.getString("_Uid"), uid);
    EXPECT_EQ(findUserByName("ann").getString("_Uid"), uid);
}

TEST_F(AutoZoneWithTrust, GivesAUserTheGroupsOfItsOwnDomain) {
    addForeignUser("otto");
    SID unknown(addForeignGroup("rowers", "otto"));
    unknown.setRid(9999);
    startAgent("auto");
    const ADObject otto = findUserByName("otto@other.test"), ann = findUserByUnixName("ann");
    for (const ADObject& user : {otto, ann}) fetchGroups(user, defaultOps);
    const auto expectGroups = [&](const char* state) {
        refreshUnixGroups(otto);
        EXPECT_THAT(valuesIn(otto, "_unixGroups"), testing::Contains("rowers")) << state;
    };
    expectGroups("up");
    stopController("DC3");
    // The former SID of a group that has moved here from the other forest.
    for (const ADObject& user : {otto, ann}) {
        user["_groupSidList"].addVal(unknown.toMSString());
        sortUniqueValues(user, "_groupSidList");
    }
    expectGroups("down");
    refreshUnixGroups(ann);
    EXPECT_THAT(valuesIn(ann, "_unixGroups"), testing::Contains("staff"));
}

TEST_F(AutoZoneWithTrust, NamesNoForeignAccountAfterOneWithoutIdentity) {
    addForeignUser("olga");
    addForeignGroup("skippers", "olga");
    withAccounts("user('olga'); change('olga', 'userAccountControl', 514); group('skippers', 2)");
    startAgent("auto");
    EXPECT_EQ(passwdEntry(findUserByName("olga@other.test")).substr(0, 7), "olga:x:");
    EXPECT_EQ(findGroupByName("skippers@other.test", PrivateGroups::exclude).getString("_UnixName"),
              "skippers");

    withAccounts("change('olga', 'userAccountControl', 512)");
    m_clock.advance(std::chrono::hours(2));
    EXPECT_EQ(findUserByName("olga@other.test").getString("_UnixName"), "other+olga");
}

TEST_F(AutoZoneWithTrust, AdmitsMembersOfOurGroupsWhileTheOtherForestIsDown) {
    addForeignUser("rita");
    const std::string racers = addForeignGroup("racers", "rita");
    withAccounts("group('drivers', LOCAL, 'bob', '<SID=" + racers + ">')");
    configure("auto.schema.allow.groups: racers@other.test, drivers, staff");
    startAgent("auto");
    stopController("DC3");
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_EQ(findUserByUnixName("ann").getString("_UnixName"), "ann");
    EXPECT_FALSE(isUnixObject(findUserByUnixName("eve"))) << "can't be a racer";
    EXPECT_THROW(findUserByName("rita@other.test"), ZORVException);

    stopAgent();
    configure("auto.schema.allow.groups: drivers");
    startAgent();
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_EQ(findUserByUnixName("bob").getString("_UnixName"), "bob");
    EXPECT_FALSE(isUnixObject(findUserByUnixName("eve"))) << "not through a nested group either";
    withAccounts("leave('drivers', 'bob')");
    m_clock.advance(std::chrono::hours(2));
    EXPECT_FALSE(isUnixObject(findUserByUnixName("bob")));

    startController("DC3");
    m_clock.advance(std::chrono::minutes(5));
    ageBindings();
    EXPECT_EQ(findUserByName("rita@other.test").getString("_UnixName"), "rita");
    EXPECT_FALSE(isUnixObject(findUserByUnixName("eve")));

    stopAgent();
    configure("quorad.excluded.domains: other.test");
    startAgent();
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_EQ(findUserByUnixName("ann").getString("_UnixName"), "ann");
    EXPECT_FALSE(isUnixObject(findUserByUnixName("eve")));
}

TEST_F(AutoZoneWithTrust, DropsOurFormerMembersWhileTheOtherForestIsDown) {
    const std::string rosa = addForeignUser("rosa"), raul = addForeignUser("raul"),
                      rudi = addForeignUser("rudi");
    const std::string pilots = addForeignGroup("pilots", "raul");
    withAccounts("foreign_user, foreign_group = '<SID=" + rosa + ">', '<SID=" + pilots + R"(>'
user('fay')
user('gil')
group('with-user', LOCAL, 'ann', 'bob', foreign_user)
group('with-group', LOCAL, 'cy', 'dee', foreign_group)
group('nested', LOCAL, 'fay', 'gil', foreign_user, foreign_group)
group('with-nested', LOCAL, 'nested'))");
    configure("auto.schema.allow.groups: with-user, with-group, with-nested");
    startAgent("auto");
    const Texts leavers{"ann", "cy", "fay"}, others{"bob", "dee", "gil"};
    const auto expectAdmitted = [](const Texts& names, bool admitted, const char* state) {
        for (const std::string& name : names)
            EXPECT_EQ(isUnixObject(findUserByUnixName(name)), admitted) << name << ", " << state;
    };
    const auto expectForeignMember = [&](bool isMember, const char* state) {
        for (const char* name : {"with-group", "with-nested"})
            EXPECT_EQ(hasValue(findGroupByADName(name), "_ExpandedADMembers", raul), isMember)
                << name << ", " << state;
    };
    for (const Texts& names : {leavers, others}) expectAdmitted(names, true, "up");

    stopController("DC3");
    withAccounts(R"(
leave('with-user', 'ann')
leave('with-group', 'cy')
leave('nested', 'fay')
join('nested', 'eve'))");
    // The second refresh has only the lists of the first to go by.
    for (const char* state : {"down", "still down"}) {
        m_clock.advance(std::chrono::hours(2));
        expectAdmitted(leavers, false, state);
        expectAdmitted(others, true, state);
        expectAdmitted({"eve"}, true, state);
        expectForeignMember(true, state);
    }

    // Nothing is known of a foreign member who joins now.
    withAccounts("leave('with-user', 'bob'); join('with-user', '<SID=" + rudi + ">')");
    m_clock.advance(std::chrono::hours(2));
    expectAdmitted({"ann", "bob"}, false, "with a new foreign member");

    outputOf("$ON_DC3 samba-tool group removemembers pilots raul -s /mnt/etc/smb.conf");
    startController("DC3");
    m_clock.advance(std::chrono::hours(2));
    ageBindings();
    expectAdmitted({"dee", "gil"}, true, "up again");
    expectForeignMember(false, "up again");
}

// Gives an account of the other forest the sample NIS domain and these lines of LDIF.
void addToNisDomain(const std::string& name, Texts lines) {
    lines.push_back("msSFU30NisDomain: corp");
    std::string ldif = "dn: CN=" + name + ",CN=Users,DC=other,DC=test\nchangetype: modify\n";
    for (const std::string& line : lines)
        ldif += "replace: " + substringBefore(line, ":") + "\n" + line + "\n-\n";
    outputOf(std::string("$ON_DC3 ldbmodify") + SAMPLE_DATABASE + "<<'END'\n" + ldif + "END");
}

using SfuZoneWithTrust = SampleAgentTest;

TEST_F(SfuZoneWithTrust, HasTheAccountsOfItsAlternateDomain) {
    addForeignUser("nils");
    addForeignGroup("sailors", "nils");
    addToNisDomain("nils", {"uid: nils", "uidNumber: 14100", "gidNumber: 24001",
                            "unixHomeDirectory: /nis/nils", "loginShell: /bin/sh"});
    addToNisDomain("sailors", {"gidNumber: 24100"});
    applyLdif("dn: " + sampleZoneDN("sfu") +
              "\nchangetype: modify\nadd: description\ndescription: alternateDomain:other.test");
    startAgent("sfu");
    const ADObject nils = findUserByUID(14100);
    fetchGroups(nils, defaultOps);
    ASSERT_TRUE(refreshUnixGroups(nils));
    EXPECT_THAT(valuesIn(nils, "_unixGroups"), testing::ElementsAre("sailors"));
    EXPECT_THAT(checkedListing(DSObjectType_User), testing::ElementsAre("ann", "bob", "nils"));
    EXPECT_EQ(groupEntryByName("sailors"), "sailors:x:24100:nils");
}

}  // namespace
}  // namespace zorv
