/*
 * Checks how the agent resolves group membership when a group of our forest has members from
 * another forest. Accounts are made once for the suite. The tests then start an agent, read the
 * lists it computes for users, groups and netgroups, and mostly stop or restart DC3, the other
 * forest's controller, in between. A shifted clock makes cached answers old without waiting, so
 * the order of stopping, advancing and asking decides whether an answer comes from a controller or
 * from the cache. The directory outlives each test, so tests that change "callers" put it back.
 */
#include "base/agent/ageing.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/dns/test_clock.h"
#include "base/membership/group_members.h"
#include "base/membership/in_group.h"
#include "base/membership/member_lists.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/netgroups.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "base/users/find.h"
#include "base/users/membership_state.h"
#include "tests/agent_console/map_entries.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

using testing::IsSupersetOf;
using testing::UnorderedElementsAre;

// The domain-local group "callers" holds ann, "Authenticated Users", and of the other forest olga
// and the group "visitors" with otto. It is a member of "all-callers". Only olga has Unix data.
class ForeignMembers : public SampleAgentTest {
protected:
    // The foreign accounts have to exist first, because their SIDs fill the placeholders: %1$s is
    // olga's and %2$s that of "visitors". So otto comes into "callers" only through his group.
    static void SetUpTestSuite() {
        olga = addForeignUser("olga");
        otto = addForeignUser("otto");
        visitors = addForeignGroup("visitors", "otto");
        withAccounts(VS(R"py(
group("callers", LOCAL, "ann", "S-1-5-11", "<SID=%1$s>", "<SID=%2$s>")
group("all-callers", LOCAL, "callers")
unix_user("olga", 12001, "foreign:True", "upn:olga@other.test", account_sid="%1$s")
)py",
                        olga.c_str(), visitors.c_str()));
    }

    // The destructor's body runs before the fields are destroyed, so the agent stops while m_clock
    // still exists.
    ~ForeignMembers() override { stopAgent(); }

    // Finds the account by SID and has fetchGroups fill that same object, from which the group
    // SIDs are then read.
    static Texts groupsOf(const std::string& sid) {
        const ADObject user = find(SID(sid), *getUserAttributes(), defaultOps);
        fetchGroups(user, defaultOps);
        return valuesIn(user, "_groupSidList");
    }

    static inline std::string olga, otto, visitors;
    ShiftedClock m_clock;
    // Evaluated anew for each test, after the suite's setup. Index 0 is the SID of "callers" and
    // index 1 that of "all-callers", in the order of the print call.
    const Texts localGroups = withAccounts("print(sid('callers'), sid('all-callers'))");
};

TEST_F(ForeignMembers, AppearAsTheAccountsThatTheyStandFor) {
    startAgent();
    const ADObject group = findGroupByADName("all-callers");
    ASSERT_TRUE(checkMembershipRefresh(group, defaultOps));
    // The matcher takes no extra elements, so the nested groups "callers" and "visitors" must be
    // replaced by their members and not appear themselves.
    EXPECT_THAT(valuesIn(group, "_ExpandedADMembers"),
                UnorderedElementsAre(sidOfAccount("ann"), "S-1-5-11", olga, otto));
    // Members without a Unix name, here otto and S-1-5-11, are left out of this list though they
    // are in the expanded one.
    EXPECT_EQ(valuesIn(group, "_Members"), (Texts{"ann", "olga"}));
    // Contains compares whole elements, so the value is just the lower-case "cn=" and SID, with no
    // container after it.
    EXPECT_THAT(valuesIn(group, "_MembersDN"), testing::Contains("cn=" + lower(olga)));

    const ADObject foreign = fetchGroupMembersDN(
        "CN=" + visitors + ",CN=ForeignSecurityPrincipals,DC=corp,DC=test", defaultOps);
    EXPECT_EQ(valuesIn(foreign, "_ExpandedADMembers"), Texts{otto});

    EXPECT_THAT(groupsOf(olga), IsSupersetOf(localGroups));
    EXPECT_THAT(groupsOf(otto), IsSupersetOf({localGroups[0], localGroups[1], visitors}));
}

// The other forest's controllers compute its users' groups, and its administrators can give a group
// any SID.
TEST_F(ForeignMembers, AreNotInOurGroupsOnTheWordOfTheirOwnForest) {
    const std::string staff = sidOfAccount("staff"), gus = addForeignUser("gus");
    addForeignGroup("gang", "otto");
    inDirectory(R"(
import ldb
from samba.dcerpc import security
from samba.ndr import ndr_pack
sam.modify(ldb.Message.from_dict(sam, {"dn": "CN=gang,CN=Users,DC=other,DC=test",
    "objectSid": ndr_pack(security.dom_sid(")" +
                    staff + R"("))}, ldb.FLAG_MOD_REPLACE),
    ["local_oid:1.3.6.1.4.1.7165.4.3.16:0", "relax:0"])
sam.add_remove_group_members("gang", ["gus"]))",
                "DC3");
    startAgent();
    // Once "gang" has the SID of our "staff", its membership would put gus into our group. One
    // group has to remain, and checking the size alone would not show that it isn't "staff".
    const Texts groups = groupsOf(gus);
    EXPECT_THAT(groups, testing::SizeIs(1));
    EXPECT_THAT(groups, testing::Not(testing::Contains(staff)));
}

TEST_F(ForeignMembers, DontLoseTheirGroupsWhileTheirForestIsDown) {
    startAgent();
    // The user is found while DC3 still runs, so that only the fetching of the groups fails. The
    // groups must then count as unknown, not as an empty list.
    const ADObject user = find(SID(otto), *getUserAttributes(), defaultOps);
    stopController("DC3");
    fetchGroups(user, defaultOps);
    EXPECT_FALSE(groupsAreKnown(user));
}

// Of a forest that is down the last answer stands, but our own groups can still be asked.
TEST_F(ForeignMembers, LoseOurGroupsAlsoWhileTheirForestIsDown) {
    startAgent();
    // This first answer is the one that has to stand for the other forest once DC3 is down.
    EXPECT_THAT(groupsOf(otto), IsSupersetOf({localGroups[0], localGroups[1], visitors}));
    stopController("DC3");
    // Taking "visitors" out of "callers" costs otto both of our groups, since he is in
    // "all-callers" only through "callers".
    withAccounts("change('callers', 'member', '<SID=" + visitors + ">', 'delete')");
    m_clock.advance(std::chrono::hours(2));
    const Texts groups = groupsOf(otto);
    EXPECT_THAT(groups, testing::Contains(visitors));
    for (const std::string& ours : localGroups)
        EXPECT_THAT(groups, testing::Not(testing::Contains(ours)));
    // The accounts are set up once for the suite, so the other tests need this membership back.
    withAccounts("change('callers', 'member', '<SID=" + visitors + ">', 'add')");
}

TEST_F(ForeignMembers, AreMissingOnlyWhileTheirForestIsDownAndTheyAreNotCached) {
    const auto members = [](const char* name) {
        const ADObject group = findGroupByADName(name);
        EXPECT_TRUE(checkMembershipRefresh(group, defaultOps)) << name;
        return valuesIn(group, "_Members");
    };
    // Tells whether the list is marked as incomplete on both sides, the directory's and that of
    // the Unix names, after checking that otto is indeed not in it.
    const auto lacksOtto = [](const char* name) {
        const ADObject group = findGroupByADName(name);
        EXPECT_FALSE(hasValue(group, "_ExpandedADMembers", otto)) << name;
        return lacksMembers(group, MemberSide::directory) &&
               lacksMembers(group, MemberSide::unixNames);
    };
    startAgent();
    stopController("DC3");
    for (const char* name : {"all-callers", "callers"}) {
        EXPECT_EQ(members(name), Texts{"ann"}) << name;
        EXPECT_TRUE(lacksOtto(name)) << name;
    }
    // The lists have all of our own accounts, so nobody asks for the groups of each.
    const ADObject bob = findUserByADName("bob");
    EXPECT_FALSE(isInGroup(bob, findGroupByADName("callers"), NestedDistribution::counts));
    EXPECT_FALSE(groupsAreKnown(bob));

    startController("DC3");
    // The clock moves before ageBindings, so that the bindings are judged at the later time and
    // DC3 is tried again.
    m_clock.advance(std::chrono::minutes(5));
    ageBindings();
    for (const char* name : {"all-callers", "callers"}) {
        refreshGroupUsers(findGroupByADName(name), defaultOps);
        EXPECT_EQ(members(name), (Texts{"ann", "olga"})) << name;
        EXPECT_FALSE(lacksMembers(findGroupByADName(name), MemberSide::unixNames)) << name;
    }

    stopController("DC3");
    // A change in our own forest shows that the lists below are computed anew: bob is new in them,
    // while olga and otto can only come from the cache.
    withAccounts("join('callers', 'bob')");
    m_clock.advance(std::chrono::hours(2));
    for (const char* name : {"all-callers", "callers"}) {
        refreshGroupUsers(findGroupByADName(name), defaultOps);
        EXPECT_EQ(members(name), (Texts{"ann", "bob", "olga"})) << name;
        EXPECT_TRUE(hasValue(findGroupByADName(name), "_ExpandedADMembers", otto)) << name;
    }
    withAccounts("leave('callers', 'bob')");
}

TEST_F(ForeignMembers, AreMissingFromNetgroupsOnlyWhileTheirForestIsDown) {
    addForeignGroup("rowers", "olga");
    applyLdif("dn: CN=mixed,CN=netgroup,CN=NisMaps," + sampleZoneDN("classic") +
              "\nobjectClass: classStore\ndescription: mixed\nadminDescription: (alpha,,) "
              "staff@corp.test rowers@other.test");
    applyLdif("dn: CN=guests,CN=netgroup,CN=NisMaps," + sampleZoneDN("classic") +
              "\nobjectClass: classStore\ndescription: guests\nadminDescription: "
              "callers@corp.test");
    const auto triples = [](const char* name = "mixed") {
        const ADObject netgroup = findNetgroupByName(name);
        expandTriples(netgroup);
        return valuesIn(netgroup, "_ngrAllTriples");
    };
    // The comparisons are ordered: "-" sorts before letters, so (-,olga,) comes after (-,cy,) and
    // before (alpha,,).
    const Texts ours{"(-,ann,)", "(-,bob,)", "(-,cy,)", "(alpha,,)"};
    const Texts all{"(-,ann,)", "(-,bob,)", "(-,cy,)", "(-,olga,)", "(alpha,,)"};
    startAgent();
    stopController("DC3");
    EXPECT_EQ(triples(), ours);
    EXPECT_EQ(triples("guests"), Texts{"(-,ann,)"});
    EXPECT_EQ(listMap("netgroup").size(), 8u);
    // The triple is in "mixed" and in the sample netgroup "servers". The unreachable "rowers" must
    // not keep "mixed" from being found.
    EXPECT_EQ(findNetgroupsByTriple("", "(alpha,,)").size(), 2u);

    startController("DC3");
    m_clock.advance(std::chrono::minutes(5));
    ageBindings();
    EXPECT_EQ(triples(), all);
    const Texts guests{"(-,ann,)", "(-,olga,)"};
    // The list of "callers" was computed without olga, so it is refreshed before "guests" is read
    // again.
    refreshGroupUsers(findGroupByADName("callers"), defaultOps);
    EXPECT_EQ(triples("guests"), guests);

    stopController("DC3");
    m_clock.advance(std::chrono::hours(2));
    EXPECT_EQ(triples(), all);
    EXPECT_EQ(triples("guests"), guests);

    // Without the cached accounts olga can't be resolved while DC3 is down, and the result is that
    // of the first outage again.
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_EQ(triples(), ours);
}

TEST_F(ForeignMembers, BehindAOneWayTrustAreKnownByTheirZoneData) {
    makeTrustOneWay();
    startAgent();
    const ADObject group = findGroupByADName("callers");
    ASSERT_TRUE(checkMembershipRefresh(group, defaultOps));
    EXPECT_EQ(valuesIn(group, "_Members"), (Texts{"ann", "olga"}));
    // Equality, not a superset as in the first test: no group of her own forest is known, only the
    // two of ours.
    EXPECT_EQ(groupsOf(olga), localGroups);
}

}  // namespace
}  // namespace zorv
