// Users of the other forest who have a profile in our zone.
#include "base/access/pam_lists.h"
#include "base/agent/ageing.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/properties.h"
#include "base/locate/network_state.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/list_markers.h"
#include "base/nameservice/schema_search_data.h"
#include "base/nameservice/session_data.h"
#include "base/nameservice/unix_groups.h"
#include "base/rights/reload.h"
#include "base/users/attribute_lists.h"
#include "base/users/membership_state.h"
#include "tests/agent_console/account_entries.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"
#include "tests/directory/search_hook.h"
#include "tests/directory/zone_editing.h"

namespace zorv {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

class ForeignUsers : public SampleAgentTest {
protected:
    // The other forest has an ann too, who is in its group "rowers".
    static void SetUpTestSuite() {
        const std::string sid = addForeignUser("ann"), group = addForeignGroup("rowers", "ann");
        editZones("user_profile('oann', None, 9000, parentLink='" + sid +
                  "', foreign=True, upn='ann@other.test')\nadd_profile('Group', 'rowers', None, "
                  "'classic', dict(gid=24001, parentLink='" +
                  group + "'))");
    }
    ~ForeignUsers() override { stopAgent(); }

    static std::string sidOfAnn() {
        return trim(editZones(
            R"(print(ndr_unpack(security.dom_sid, account("ann", "objectSid")["objectSid"][0])))"));
    }

    ShiftedClock m_clock;
};

constexpr DSObjectType USERS = DSObjectType_User, GROUPS = DSObjectType_Group;

// The names of the objects that `next` gives, and "(error)" if it ends with an exception.
template <class Next>
Texts namesUntilEnd(const Next& next) {
    Texts names;
    try {
        for (ADObject item(nullptr); !(item = next()).isNull();)
            names.push_back(item.getString("_UnixName"));
    } catch (const ZORVException&) {
        names.push_back("(error)");
    }
    return names;
}

Texts listed(DSObjectType type) {
    SessionData session;
    return namesUntilEnd([&] { return session.nextItem(type); });
}

// What both kinds of a client's search find.
std::vector<Texts> searched(const std::string& filter) {
    const ZoneQuery query{.zoneFilter = filter, .walkDepths = true};
    const ExtSchemaPtr schema = getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL);
    const SchemaSearch search = schema->transformSchemaSearchFilter({}, filter);
    SchemaLdapPagedSearchData paged(schema, 2, search, query);
    SchemaLdapSearchData whole(schema, search, query);
    return {namesUntilEnd([&] { return paged.nextObject(); }),
            namesUntilEnd([&] { return whole.nextObject(); })};
}

TEST_F(ForeignUsers, AreToldFromOursWithTheSameAccountName) {
    startAgent();
    for (const char* name : {"oann", "ann@other.test", "OTHER\\ann", "other.test/Users/ann"})
        EXPECT_EQ(passwdEntryByName(name), "oann:x:9000:20001:-:/home:/bin/sh") << name;
    EXPECT_EQ(findUserByName("ann").getString("_Uid"), "10001");
}

// The other forest's administrators can write any SID there, as a former or as the present one.
TEST_F(ForeignUsers, AreNotOurUsersByTheirSids) {
    inDirectory(R"(
import ldb
from samba.dcerpc import security
from samba.ndr import ndr_pack
ANN = ndr_pack(security.dom_sid(")" +
                    sidOfAnn() + R"("))
for name, attribute in ("mal", "sIDHistory"), ("sly", "objectSid"):
    dn = "CN=%s,CN=Users,DC=other,DC=test" % name
    sam.add({"dn": dn, "objectClass": "user", "sAMAccountName": name})
    sam.modify(ldb.Message.from_dict(sam, {"dn": dn, attribute: ANN}, ldb.FLAG_MOD_REPLACE),
               ["local_oid:1.3.6.1.4.1.7165.4.3.16:0", "relax:0"]))",
                "DC3");
    // Without the search for trusts, the other forest isn't in the domain list.
    for (const char* settings : {"quorad.ldap.trust.enabled: false", ""}) {
        configure(settings);
        startAgent();
        const ADObject ann = findUserByName("ann");
        for (const char* name : {"mal@other.test", "sly@other.test", "OTHER\\sly"})
            EXPECT_EQ(passwdEntryByName(name), "") << name << settings;
        EXPECT_EQ(find(ann.sid(), *getUserAttributes(), defaultOps).guid(), ann.guid());
        stopAgent();
    }
}

// They can choose a new user's GUID too, under which the cache keeps our user's groups and
// password.
TEST_F(ForeignUsers, GetNothingFromOursByTheirGuids) {
    const std::string sid = addForeignTwin("gil", "CN=ann,OU=Staff,DC=corp,DC=test");
    editZones("user_profile('ogil', None, 9900, parentLink='" + sid +
              "', foreign=True, upn='gil@other.test')");
    startAgent();
    const auto logOnAs = [](const char* name) {
        const ADObject user = findUserByName(name);
        fetchGroups(user, defaultOps);
        user["_passwordHash"] = name;
        dcCache().storeUpdateAttrs(user, {"_passwordHash"}, ZorvCache::Indexes::keep);
    };
    logOnAs("ogil");
    EXPECT_EQ(findUserByName("ann").getString("_passwordHash"), "");
    logOnAs("ann");
    EXPECT_FALSE(isUsable(findUserByName("ogil")));
    EXPECT_FALSE(isUsable(findUserByName("gil@other.test")));
    EXPECT_EQ(findUserByName("ann").getString("_passwordHash"), "ann");

    // An object that stands for bob there rightly has his SID.
    const std::string bob = findUserByName("bob").sid().toMSString();
    const std::string principal = "CN=" + bob + ",CN=ForeignSecurityPrincipals,DC=other,DC=test";
    inDirectory(R"(sam.add({"dn": "CN=visitors,CN=Users,DC=other,DC=test", "objectClass": "group",
         "sAMAccountName": "visitors", "groupType": "-2147483644", "member": "<SID=)" +
                    bob + ">\"})",
                "DC3");
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(
            isUsable(getBinding("other.test")->fetch(principal, *getUserAttributes(), defaultOps)))
            << i;
        m_clock.advance(std::chrono::hours(2));
    }
}

// Without its parent zones the agent knows no users.
TEST_F(ForeignUsers, DontTakeThePlaceOfAZone) {
    const Texts zones{"web", "europe", "global"};
    for (const std::string& zone : zones)
        addForeignTwin("in-" + zone, "CN=" + zone + ",OU=Zones,DC=corp,DC=test");
    const auto lookThemUp = [&] {
        for (const std::string& zone : zones)
            getBinding("other.test")
                ->fetch("CN=in-" + zone + ",CN=Users,DC=other,DC=test", *getUserAttributes(),
                        defaultOps);
    };
    startAgent("web");
    for (const char* state : {"zones cached", "cache emptied"}) {
        lookThemUp();
        restartAgent();
        EXPECT_TRUE(isUnixObject(findUserByUnixName("ann"))) << state;
        EXPECT_EQ(sam::loadSamAndReload({.force = true}), sam::LoadResult::installed) << state;
        dcCache().flush(ZorvCache::Force::yes);
    }
}

TEST_F(ForeignUsers, AreKnownByTheirProfilesBehindAOneWayTrust) {
    makeTrustOneWay();
    startAgent();
    for (const ADObject& user :
         {findUserByUID(9000), findUserByName("oann"), findUserByName("ann@other.test")})
        EXPECT_EQ(passwdEntry(user), "oann:x:9000:20001:-:/home:/bin/sh");

    EXPECT_FALSE(isUsable(findUserByName("bea@other.test")));
    const ADObject placeholder = findUserByName("bea@other.test", defaultOps, ForeignUser::create);
    EXPECT_TRUE(isUsable(placeholder));
    EXPECT_EQ(passwdEntry(placeholder), "");
}

TEST_F(ForeignUsers, CostsAListingOnlyTheForestsOwn) {
    startAgent();
    stopController("DC3");
    dcCache().flush(ZorvCache::Force::yes);
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(listed(USERS), UnorderedElementsAre("ann", "bob", "cy", "dee", "(error)"));
        EXPECT_THAT(listed(GROUPS),
                    UnorderedElementsAre("staff", "developers", "company", "admins", "(error)"));
        EXPECT_THAT(searched("(objectCategory=person)"),
                    Each(UnorderedElementsAre("ann", "bob", "cy", "dee", "(error)")));
    }
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing);

    SessionData session;
    session.startLevel(USERS);
    const auto rest = [&] {
        Texts names;
        for (ADObject user(nullptr); !(user = session.nextItem(USERS)).isNull();)
            names.push_back(user.getString("_UnixName"));
        return names;
    };
    EXPECT_THROW(rest(), ZORVException);
    goOnline();
    m_clock.advance(std::chrono::minutes(5));
    EXPECT_THAT(rest(), ElementsAre("oann")) << "the listing looks for what it missed";
    EXPECT_THAT(listed(USERS), UnorderedElementsAre("ann", "bob", "cy", "dee", "oann"));
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Valid);
}

TEST_F(ForeignUsers, LetsListingsFollowOurDomain) {
    editZones("add_user('leaver'); user_profile('leaver', 'leaver', 10100)");
    configure("quorad.cache.expires: 60\n");
    startAgent();
    EXPECT_THAT(listed(USERS), ElementsAre("ann", "bob", "cy", "dee", "leaver", "oann"));
    const std::string newcomer = addForeignUser("bea");
    stopController("DC3");
    editZones(
        "sam.delete(profile_dn('User', 'leaver')); user_profile('obea', None, 9001, "
        "parentLink='" +
        newcomer + "', foreign=True, upn='bea@other.test')");
    m_clock.advance(std::chrono::minutes(2));
    listed(USERS);
    awaitBackgroundWork();
    EXPECT_THAT(listed(USERS), ElementsAre("ann", "bob", "cy", "dee", "oann"));
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Expired) << "obea is missing";

    // Each refresh reads the whole zone, so not every listing may bring one about.
    int searches = 0;
    searchHook.fill([&](auto, auto&) { ++searches; });
    for (int i = 0; i < 5; ++i) {
        listed(USERS);
        awaitBackgroundWork();
    }
    EXPECT_EQ(searches, 0);
    m_clock.advance(std::chrono::minutes(1));
    listed(USERS);
    awaitBackgroundWork();
    EXPECT_GT(searches, 0);
    searchHook.fill({});
    editZones("sam.delete(profile_dn('User', 'obea'))");
}

// Such a search takes seconds, and every user's groups expire each hour.
TEST_F(ForeignUsers, CostNoSearchForAKdcEachWhileTheirForestIsDown) {
    startAgent();
    const ADObject oann = findUserByUnixName("oann");
    const auto fetchExpiredGroups = [&] {
        m_clock.advance(std::chrono::hours(2));
        fetchGroups(oann, defaultOps);
        awaitBackgroundWork();
        return networkState().findDC("dc3.other.test")->pinged;
    };
    fetchExpiredGroups();
    const Texts groups = valuesIn(oann, "_groupSidList");
    stopController("DC3");
    const auto lastPing = fetchExpiredGroups();
    EXPECT_EQ(fetchExpiredGroups(), lastPing);
    EXPECT_EQ(valuesIn(oann, "_groupSidList"), groups);
}

// The joined domain alone doesn't know in which groups of their forest they are.
TEST_F(ForeignUsers, KeepTheirGroupsWithoutTokenGroupsWhileNoKdcAnswers) {
    configure("quorad.use.tokengroups: false");
    startAgent();
    ASSERT_EQ(logOn("oann"), 0);
    const ADObject oann = findUserByUnixName("oann");
    const Texts groups = valuesIn(oann, "_groupSidList");
    EXPECT_THAT(groups, testing::Not(testing::IsEmpty()));
    // The groups of this identity are from a later logon.
    editZones("user_profile('oann2', None, 9005, altGuid='4' * 32, parentLink='" +
              oann.sid().toMSString() + "', foreign=True, upn='ann@other.test')");
    const std::string divers = addForeignGroup("divers", "ann");
    m_clock.advance(std::chrono::minutes(30));
    ASSERT_EQ(logOn("oann2"), 0);
    outputOf(
        "nft 'table ip kdc { chain out { type filter hook output priority 0; ip daddr 10.77.4.1 "
        "meta l4proto { tcp, udp } th dport 88 reject; }; }'");
    for (int i = 0; i < 2; ++i) {
        m_clock.advance(std::chrono::hours(2));
        fetchGroups(oann, defaultOps);
        EXPECT_EQ(valuesIn(oann, "_groupSidList"), groups);
        EXPECT_THAT(valuesIn(findUserByUnixName("oann2"), "_groupSidList"),
                    testing::Contains(divers));
    }
    outputOf("nft delete table ip kdc");
}

// Only a logon tells the groups there.
TEST_F(ForeignUsers, KeepTheirGroupsUntilTheNextLogonBehindAOneWayTrust) {
    const std::string crew = addForeignGroup("crew", "ann");
    withAccounts("group('boats', LOCAL, '<SID=" + crew + ">')");
    configure("pam.deny.groups: boats@corp.test");
    makeTrustOneWay();
    startAgent();
    ASSERT_EQ(logOn("oann"), 0);
    const auto isAllowed = [&] {
        m_clock.advance(std::chrono::hours(2));
        fetchGroups(findUserByUnixName("oann"), defaultOps);
        return IsUserAllowed(findUserByUnixName("oann"));
    };
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(isAllowed());
    withAccounts("change('boats', 'member', '<SID=" + crew + ">', 'delete')");
    EXPECT_TRUE(isAllowed()) << "our own directory tells who is in our groups";

    outputOf("$ON_DC3 samba-tool group removemembers crew ann -s /mnt/etc/smb.conf");
    ASSERT_EQ(logOn("oann"), 0);
    EXPECT_THAT(valuesIn(findUserByUnixName("oann"), "_groupSidList"),
                testing::Not(testing::Contains(crew)));
}

// With built-in groups, others' groups come from their directory, since a PAC lacks the built-in
// ones.
TEST_F(ForeignUsers, TakeTheirGroupsFromLogonsWhereTheirDirectoryCannotBeAsked) {
    configure("quorad.get.builtin.membership: true");
    makeTrustOneWay();
    startAgent();
    ASSERT_EQ(logOn("oann"), 0);
    EXPECT_THAT(valuesIn(findUserByUnixName("oann"), "_groupSidList"),
                testing::Not(testing::IsEmpty()));
}

// The "Administrators" of every domain have the same SID.
TEST_F(ForeignUsers, AreNotOurAdministratorsByBeingTheirs) {
    editZones("user_profile('ozoe', None, 9006, parentLink='" + addForeignUser("zoe") +
              "', foreign=True, upn='zoe@other.test')");
    outputOf("$ON_DC3 samba-tool group addmembers Administrators zoe -s /mnt/etc/smb.conf");
    configure("quorad.get.builtin.membership: true\npam.allow.groups: Administrators");
    startAgent();
    const ADObject ozoe = findUserByUnixName("ozoe");
    fetchGroups(ozoe, defaultOps);
    EXPECT_THAT(valuesIn(ozoe, "_groupSidList"), testing::Not(testing::IsEmpty()));
    EXPECT_FALSE(IsUserAllowed(ozoe));
}

TEST_F(ForeignUsers, KeepTheirGroupsWhileTheirControllersRefuseThisHost) {
    startAgent();
    ASSERT_EQ(logOn("oann"), 0);
    const Texts groups = valuesIn(findUserByUnixName("oann"), "_groupSidList");
    EXPECT_THAT(groups, testing::Not(testing::IsEmpty()));
    stopAgent();
    // The agent still has the list of trusts from before.
    makeTrustOneWay();
    startAgent();
    for (int i = 0; i < 2; ++i) {
        m_clock.advance(std::chrono::hours(2));
        const ADObject oann = findUserByUnixName("oann");
        fetchGroups(oann, defaultOps);
        EXPECT_EQ(valuesIn(oann, "_groupSidList"), groups);
        EXPECT_FALSE(expiredGroup(oann, defaultOps)) << "the next look-up would ask again";
    }
}

TEST_F(ForeignUsers, AskASilentKdcOnceForAllTheirGroups) {
    editZones("user_profile('odora', None, 9004, parentLink='" + addForeignUser("dora") +
              "', foreign=True, upn='dora@other.test')");
    startAgent();
    const ADObject users[] = {findUserByUnixName("oann"), findUserByUnixName("odora")};
    outputOf(
        "nft 'table ip kdc { chain out { type filter hook output priority 0; ip daddr 10.77.4.1 "
        "meta l4proto { tcp, udp } th dport 88 counter reject; }; }'");
    m_clock.advance(std::chrono::hours(2));
    Texts packets;
    for (const ADObject& user : users) {
        const std::string before = user.getString("_MembershipAcquired");
        fetchGroups(user, defaultOps);
        EXPECT_NE(user.getString("_MembershipAcquired"), before) << "LDAP still answers";
        packets.push_back(outputOf("nft list table ip kdc | grep -o 'packets [0-9]*'"));
    }
    outputOf("nft delete table ip kdc");
    EXPECT_NE(trim(packets[0]), "packets 0");
    EXPECT_EQ(packets[1], packets[0]);
}

TEST_F(ForeignUsers, StayInTheGroupsThatTheyJoinedBeforeAnOutage) {
    editZones("user_profile('ocleo', None, 9002, parentLink='" + addForeignUser("cleo") +
              "', foreign=True, upn='cleo@other.test')");
    const auto changeRowers = [](const char* verb) {
        outputOf(VS("$ON_DC3 samba-tool group %s rowers cleo -s /mnt/etc/smb.conf", verb));
    };
    for (const bool isAllowList : {false, true}) {
        SCOPED_TRACE(isAllowList ? "pam.allow.groups" : "pam.deny.groups");
        configure(VS("pam.%s.groups: rowers@other.test", isAllowList ? "allow" : "deny"));
        startAgent();
        const auto isInGroup = [&] {
            return IsUserAllowed(findUserByUnixName("ocleo")) == isAllowList;
        };
        EXPECT_FALSE(isInGroup());
        changeRowers("addmembers");
        m_clock.advance(std::chrono::minutes(30));
        RefreshPamControlGroups();
        awaitBackgroundWork();
        EXPECT_TRUE(isInGroup()) << "the group's list is newer than the user's";
        stopController("DC3");
        for (int i = 0; i < 2; ++i) {
            m_clock.advance(std::chrono::hours(2));
            isInGroup();
            awaitBackgroundWork();
            EXPECT_TRUE(isInGroup());
        }

        startController("DC3");
        goOnline();
        // The user's object is read anew, but not yet the groups.
        outputOf(VS("$ON_DC3 samba-tool user rename cleo --display-name=%d -s /mnt/etc/smb.conf",
                    isAllowList));
        EXPECT_TRUE(isInGroup());
        changeRowers("removemembers");
        EXPECT_EQ(logOn("ocleo"), 0);
        EXPECT_FALSE(isInGroup()) << "the logon's list of groups is newer than the group's";
        stopAgent();
    }
}

// A group's list of members may be newer than the user's list of groups.
TEST_F(ForeignUsers, StayInGroupsThatHoldTheirNewOnes) {
    editZones("user_profile('ocora', None, 9003, parentLink='" + addForeignUser("cora") +
              "', foreign=True, upn='cora@other.test')");
    withAccounts("group('harbour', LOCAL, '<SID=" + addForeignGroup("sailors", "ann") + ">')");
    addForeignGroup("fleet", "ann");
    const auto onDC3 = [](const std::string& command) {
        outputOf("$ON_DC3 samba-tool group " + command + " -s /mnt/etc/smb.conf");
    };
    onDC3("add mailing --group-scope=Universal --group-type=Distribution");
    onDC3("addmembers fleet mailing");
    const struct {
        std::string group;
        ListEffect effect;
        bool joins;
    } cases[] = {
        {"sailors@other.test", ListEffect::refuses, true},
        {"harbour@corp.test", ListEffect::refuses, true},
        // Through a distribution group, which an allowed group ignores.
        {"fleet@other.test", ListEffect::refuses, true},
        {"fleet@other.test", ListEffect::admits, false},
    };
    const auto isIn = [](const std::string& group, ListEffect effect) {
        return IsUserInGroup({group}, findUserByUnixName("ocora"), effect);
    };
    const auto expectGroups = [&](bool joined, const char* state) {
        for (const auto& c : cases)
            EXPECT_EQ(isIn(c.group, c.effect), joined && c.joins) << c.group << ", " << state;
    };
    const auto refreshLists = [&] {
        m_clock.advance(std::chrono::minutes(30));
        RefreshPamControlGroups();
        awaitBackgroundWork();
    };
    configure("pam.deny.groups: sailors@other.test, harbour@corp.test, fleet@other.test");
    startAgent();
    expectGroups(false, "before");
    for (const char* group : {"sailors", "mailing"})
        onDC3("addmembers " + std::string(group) + " cora");
    refreshLists();
    expectGroups(true, "the groups' lists are newer than the user's");

    stopController("DC3");
    for (int i = 0; i < 2; ++i) {
        m_clock.advance(std::chrono::hours(2));
        refreshLists();
        m_clock.advance(std::chrono::minutes(5));
        fetchGroups(findUserByUnixName("ocora"), defaultOps);
        expectGroups(true, "down");
    }

    inDirectory(R"(
sam.modify_ldif("""dn: CN=cora,CN=Users,DC=other,DC=test
changetype: modify
replace: description
description: changed"""))",
                "DC3");
    startController("DC3");
    m_clock.advance(std::chrono::minutes(5));
    ageBindings();
    expectGroups(true, "up again");
}

TEST_F(ForeignUsers, LeavesUsersTheirOtherUnixGroups) {
    startAgent();
    const ADObject ann = findUserByUnixName("ann"), oann = findUserByUnixName("oann");
    for (const ADObject& user : {ann, oann}) fetchGroups(user, defaultOps);
    ASSERT_TRUE(refreshUnixGroups(oann));
    EXPECT_THAT(valuesIn(oann, "_unixGroups"), ElementsAre("rowers"));
    stopController("DC3");
    for (const char* zoneGroups : {"100", "1"}) {
        Props().setProperty("quorad.zone.group.count", zoneGroups);
        EXPECT_TRUE(refreshUnixGroups(oann));
        EXPECT_THAT(valuesIn(oann, "_unixGroups"), ElementsAre("rowers"));
    }
    dcCache().flush(ZorvCache::Force::yes);
    for (const char* zoneGroups : {"100", "1"}) {
        Props().setProperty("quorad.zone.group.count", zoneGroups);
        ann.erase("_unixGroups");
        EXPECT_TRUE(refreshUnixGroups(ann));
        EXPECT_THAT(valuesIn(ann, "_unixGroups"), ElementsAre("company"));
        oann.erase("_unixGroups");
        const std::string lastTime = oann.getString("_UnixMembershipAcquired");
        m_clock.advance(std::chrono::seconds(10));
        EXPECT_TRUE(refreshUnixGroups(oann));
        EXPECT_EQ(oann.getString("_UnixMembershipAcquired"), lastTime) << "rowers is missing";
        EXPECT_EQ(oann.getString("_primaryGroup"), "staff");
    }
}

}  // namespace
}  // namespace zorv
