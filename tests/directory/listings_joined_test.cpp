// Listings of users and groups, and the Unix groups of a user.

#include <future>

#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/list_markers.h"
#include "base/nameservice/schema_search_data.h"
#include "base/nameservice/session_data.h"
#include "base/nameservice/unix_groups.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/find.h"
#include "tests/agent_console/map_entries.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/search_hook.h"
#include "tests/directory/zone_editing.h"

using namespace zorv;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;

namespace {

constexpr DSObjectType USERS = DSObjectType_User, GROUPS = DSObjectType_Group;

// Every name that any sample zone has for a user or a group.
const Texts USER_NAMES = {"ann", "bob", "cy", "dee", "eve", "user0001", "user0002", "user0003"};
const Texts GROUP_NAMES = {"staff", "developers", "company", "admins"};

Texts lookUpEach(const std::string& map, const Texts& names) {
    Texts lines;
    for (const std::string& name : names)
        for (const std::string& line : lookUpInMap(map, name)) lines.push_back(line);
    return lines;
}

Texts namesOf(const Texts& lines) {
    Texts names;
    for (const std::string& line : lines) names.push_back(substringBefore(line, ":"));
    return names;
}

Texts restOf(SessionData& session, DSObjectType type) {
    Texts names;
    for (ADObject item(nullptr); !(item = session.nextItem(type)).isNull();)
        names.push_back(item.getString("_UnixName"));
    return names;
}

Texts restOf(LdapPagedSearchData2&& search) {
    Texts names;
    for (ADObject found(nullptr); !(found = search.nextObject()).isNull();)
        names.push_back(found.getString("_UnixName"));
    return names;
}

Texts walkDirectory(DSObjectType type) {
    SessionData session;
    session.startLevel(type, 1, CacheOps::none);
    return restOf(session, type);
}

// The names of the groups that a client's search finds for `firstGid` and all higher gids.
Texts searchGroupsFrom(int firstGid, ZoneQuery query) {
    const ExtSchemaPtr schema = getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL);
    query.keyAttribute = "_Gid";
    query.zoneFilter = VS("(&(objectCategory=group)(_Gid>=%d))", firstGid);
    SchemaLdapSearchData found(
        schema, schema->transformSchemaSearchFilter(query.keyAttribute, query.zoneFilter), query);
    return restOf(std::move(found));
}

class Listings : public SampleAgentTest {
protected:
    ~Listings() override {
        stopAgent();
        searchHook.fill({});
    }

    static void emptyCache() { dcCache().flush(ZorvCache::Force::yes); }

    // Lets the lists expire, and has a listing start their refresh.
    void refreshLists() {
        m_clock.advance(2min);
        for (const DSObjectType type : {USERS, GROUPS}) {
            ASSERT_EQ(checkSearchMarker(type), MarkerStatus::Expired);
            SessionData().startLevel(type);
            awaitBackgroundWork();
            ASSERT_EQ(checkSearchMarker(type), MarkerStatus::Valid);
        }
    }

    ShiftedClock m_clock;
};

class ListingsInZone : public Listings, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, ListingsInZone, testing::Values("classic", "rfc2307", "web", "europe"));

TEST_P(ListingsInZone, EqualTheSingleLookUps) {
    configure("quorad.cache.expires: 60\n");
    startAgent(GetParam());
    const Texts users = lookUpEach("passwd", USER_NAMES), groups = lookUpEach("group", GROUP_NAMES);
    ASSERT_GE(std::min(users.size(), groups.size()), 3u);
    const auto expectListings = [&](const char* when) {
        EXPECT_THAT(listMap("passwd"), UnorderedElementsAreArray(users)) << when;
        EXPECT_THAT(listMap("group"), UnorderedElementsAreArray(groups)) << when;
    };

    emptyCache();
    EXPECT_THAT(walkDirectory(USERS), UnorderedElementsAreArray(namesOf(users)));
    EXPECT_THAT(walkDirectory(GROUPS), UnorderedElementsAreArray(namesOf(groups)));
    emptyCache();
    expectListings("from the directory");
    refreshLists();
    expectListings("after their age");
    goOffline();
    restartAgent();
    expectListings("from the cache");
    m_clock.advance(2min);
    expectListings("from the expired cache");
}

TEST_F(Listings, GiveTheUnixGroupsOfAUser) {
    startAgent();
    const ADObject ann = findUserByUnixName("ann");
    fetchGroups(ann, defaultOps);
    for (const char* zoneGroups : {"100", "1"}) {
        Props().setProperty("quorad.zone.group.count", zoneGroups);
        ann.erase("_unixGroups");
        ADObjectList found;
        ASSERT_TRUE(refreshUnixGroups(ann, &found));
        const ADObject cached = findUserByUnixName("ann", cacheOnlyOps);
        EXPECT_EQ(cached.getString("_primaryGroup"), "staff");
        EXPECT_THAT(valuesIn(cached, "_requiredGIDs"), ElementsAre("20004"));
        EXPECT_THAT(valuesIn(cached, "_unixGroups"), ElementsAre("company"));
        Texts names;
        for (const ADObject& group : found) names.push_back(group.getString("_UnixName"));
        EXPECT_THAT(names, ElementsAre("staff", "admins", "company", "staff"));
    }
    EXPECT_EQ(Props().getProperty("quorad.zone.group.count"), "4");

    emptyCache();
    goOffline();
    EXPECT_FALSE(refreshUnixGroups(ann));
    EXPECT_THAT(valuesIn(ann, "_unixGroups"), ElementsAre("company"));
}

TEST_F(Listings, OfASearchGoThroughAllZones) {
    startAgent("web");
    EXPECT_THAT(searchGroupsFrom(40003, {}), ElementsAre("developers"));
    EXPECT_THAT(searchGroupsFrom(40003, {.walkDepths = true}),
                UnorderedElementsAre("developers", "company", "sysadmins"));
    EXPECT_EQ(searchGroupsFrom(40003, {.walkDepths = true, .maxObjects = 2}).size(), 2u);
}

TEST_F(Listings, FollowAZoneThatIsRenamed) {
    const auto rename = [](const std::string& from, const std::string& to) {
        editZones("sam.rename('" + sampleZoneDN(from) + "', '" + sampleZoneDN(to) + "')");
    };
    startAgent();
    rename("classic", "renamed");
    EXPECT_THAT(namesOf(listMap("passwd")), ElementsAre("ann", "bob", "cy", "dee"));
    rename("renamed", "classic");
    EXPECT_THAT(searchGroupsFrom(20004, {}), ElementsAre("admins"));
}

TEST_F(Listings, KeepAnUnfinishedGroupAndOpenSearches) {
    configure("nss.alias.source: Mail\n");
    startAgent();
    SessionData session;
    EXPECT_EQ(session.mapAliasType(DSObjectType_Alias), DSObjectType_AliasUser);
    EXPECT_THAT(restOf(session, DSObjectType_AliasUser), testing::Contains("ann"));

    const Guid first = session.nextItem(GROUPS).guid();
    session.level(GROUPS).unfinishedGroup = 3;
    EXPECT_EQ(session.nextItem(GROUPS).guid(), first);
    session.level(GROUPS).unfinishedGroup = 0;
    EXPECT_NE(session.nextItem(GROUPS).guid(), first);

    const auto addSearch = [&] {
        return session.addSearch(std::make_unique<SchemaLdapPagedSearchData>(
            getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL), USERS, 0, ADObjectList()));
    };
    const size_t idle = addSearch();
    m_clock.advance(2min);
    const size_t recent = addSearch();
    session.purgeIdleSearches(1min);
    EXPECT_EQ(session.search(idle), nullptr);
    EXPECT_NE(session.search(recent), nullptr);
    EXPECT_EQ(addSearch(), idle);
    session.releaseSearch(recent);
    EXPECT_EQ(session.search(recent), nullptr);
}

TEST_F(Listings, OfAClientsSearchEndWithTheLastZone) {
    const auto search = [](const std::string& attribute, const std::string& condition) {
        const ZoneQuery query{
            .keyAttribute = attribute,
            .zoneFilter = "(&(objectCategory=person)(" + attribute + condition + "))",
            .walkDepths = true};
        const ExtSchemaPtr schema = getZoneHierarchy()->schemas().front();
        SchemaLdapSearchData found(
            schema, schema->transformSchemaSearchFilter(query.keyAttribute, query.zoneFilter),
            query);
        return restOf(std::move(found));
    };
    startAgent("auto");
    EXPECT_EQ(search("_UnixName", "=ann"), Texts{"ann"});
    stopAgent();

    // A nearer zone gives bob another uid.
    startAgent("web");
    emptyCache();
    EXPECT_EQ(search("_Uid", "=30001"), Texts{"ann"});
    EXPECT_EQ(search("_Uid", "=33002"), Texts{"bob"});
    EXPECT_EQ(search("_Uid", "=30002"), Texts());
    // An override gives ann another one.
    configure("nss.passwd.override: +ann:::33001:::: +:::::::\n");
    emptyCache();
    EXPECT_EQ(search("_Uid", "=30001"), Texts());
    for (const char* condition : {"=*", ">=30000"})
        EXPECT_THAT(search("_Uid", condition), testing::IsSupersetOf({"ann", "bob"})) << condition;
    stopAgent();

    // Here the directory compares the uids, which doesn't know the override.
    startAgent("rfc2307");
    emptyCache();
    EXPECT_THAT(search("_Uid", "<=33000"), testing::Contains("bob"));
    EXPECT_THAT(search("_Uid", "<=33000"), testing::Not(testing::Contains("ann")));
}

TEST_F(Listings, ShowTheShellThatWasDecidedAndNotThatOfAnOverride) {
    configure("nss.passwd.override: +bob:::::::/bin/zsh +:::::::\npam.deny.users: bob\n");
    startAgent();
    const Texts bob = lookUpInMap("passwd", "bob");
    EXPECT_THAT(bob, ElementsAre(testing::EndsWith(":/bin/false")));
    EXPECT_THAT(listMap("passwd"), testing::IsSupersetOf(bob));
}

TEST_F(Listings, ShowPrivateGroupsOnlyWhenAskedTo) {
    startAgent("web");
    ASSERT_EQ(lookUpInMap("group", "31003").size(), 1u);
    EXPECT_THAT(namesOf(listMap("group")), testing::Not(testing::Contains("cooper")));
    configure("quorad.iterate.private.groups: true\n");
    emptyCache();
    EXPECT_THAT(namesOf(listMap("group")), testing::Contains("cooper"));
}

TEST_F(Listings, FollowTheZoneAndTheIgnoreList) {
    editZones("add_user('leaver'); user_profile('leaver', 'leaver', 10100)");
    configure("quorad.cache.expires: 60\n");
    startAgent();
    listMap("group");
    EXPECT_THAT(namesOf(listMap("passwd")), ElementsAre("ann", "bob", "cy", "dee", "leaver"));
    editZones("sam.delete(profile_dn('User', 'leaver')); user_profile('eve', 'eve', 10101)");
    refreshLists();
    EXPECT_THAT(namesOf(listMap("passwd")), ElementsAre("ann", "bob", "cy", "dee", "eve"));
    configure("nss.user.ignore: bob\n");
    EXPECT_THAT(namesOf(listMap("passwd")), ElementsAre("ann", "cy", "dee", "eve"));
    editZones("sam.delete(profile_dn('User', 'eve'))");
}

TEST_F(Listings, ShowAMemberOfAGroupWithARoleWhoGetsAProfileLater) {
    editZones("add_user('late', 'company')");
    configure("quorad.cache.expires: 60\n");
    startAgent("web");
    listMap("group");
    EXPECT_THAT(namesOf(listMap("passwd")), testing::Not(testing::Contains("late")));
    editZones("user_profile('late', 'late', 31100, 'web')");
    refreshLists();
    EXPECT_THAT(namesOf(listMap("passwd")), testing::Contains("late"));
    editZones("sam.delete(profile_dn('User', 'late', 'web'))");
}

TEST_F(Listings, ReadUsersWithRolesOfTheirOwnInBatches) {
    const auto edit = [](const char* how, const char* profile) {
        editZones(VS(R"(
names = ["user%%04d" %% n for n in range(201, 261)]
sam.modify(ldb.Message.from_dict(sam, {
    "dn": "CN=login-users,CN=AzRoleObjectContainer-SystemAuthorization,CN=SystemAuthorization,"
          "CN=Authorization,CN=global,OU=Zones,DC=corp,DC=test",
    "msDS-MembersForAzRole": [str(account(name).dn) for name in names]}, ldb.FLAG_MOD_%s))
for name in names:
    %s)",
                     how, profile));
    };
    edit("ADD", "user_profile(name, name, 15000 + int(name[4:]), 'web')");
    startAgent("web");
    std::atomic<int> searches = 0;
    // This is how a single user's profile is sought.
    searchHook.fill([&](std::string_view filter, Texts&) {
        searches += containsNoCase(filter, "objectCategory=ServiceConnectionPoint");
    });
    const size_t count = listMap("passwd").size();
    awaitBackgroundWork();
    searchHook.fill({});
    EXPECT_GT(count, 60u);
    EXPECT_LT(searches, 60);

    // The profile of user0001 has dee's uid. An unfinished batch doesn't know whose uid that is.
    std::atomic<int> failures = 0;
    visibilityHook.fill([&](LDAP*, std::string_view base, int, std::string& filter) {
        const bool fails = base.starts_with("CN=Users,CN=web,") &&
                           containsNoCase(filter, "uid:32004") && ++failures == 1;
        return fails ? LDAP_ADMINLIMIT_EXCEEDED : LDAP_SUCCESS;
    });
    emptyCache();
    const std::vector<std::string> names = namesOf(listMap("passwd"));
    awaitBackgroundWork();
    visibilityHook.fill({});
    EXPECT_GT(failures, 0);
    EXPECT_THAT(names, testing::Contains("dee"));
    EXPECT_THAT(names, testing::Not(testing::Contains("user0001")));
    edit("DELETE", "sam.delete(profile_dn('User', name, 'web'))");
}

TEST_F(Listings, AreNotCompleteWhenTheyWereCutShort) {
    startAgent();
    SessionData session;
    session.startLevel(USERS, 1, CacheOps::store);
    session.nextItem(USERS);
    session.endList(USERS);
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing) << "the client has ended it";

    session.startLevel(USERS);
    ADObject first(nullptr);
    ASSERT_TRUE(session.currentUser(USERS, first));
    EXPECT_EQ(first.getString("_UnixName"), "ann");
    emptyCache();
    EXPECT_THROW(restOf(session, USERS), TryAgainException);

    configure("nss.user.ignore: file:/etc/velmorix/no-such-list\n");
    EXPECT_THROW(listMap("passwd"), ConfFileException);
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing);
}

TEST_F(Listings, EndWithAnErrorWhenTheControllerStops) {
    constexpr size_t ALL = 4 + 40;
    editZones("for n in range(101, 141): user_profile('user%04d' % n, 'user%04d' % n, 15000 + n)");
    configure("quorad.paged.search.max: 10\n");
    startAgent();
    SessionData session;
    session.startLevel(USERS, 1, CacheOps::store);
    for (int i = 0; i < 15; ++i) ASSERT_FALSE(session.nextItem(USERS).isNull());
    stopController("DC1");
    EXPECT_THROW(restOf(session, USERS), ZORVException);
    EXPECT_THROW(listMap("passwd"), ZORVException) << "the cache has a part of the users";
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing);

    goOnline();
    auto other = std::async(std::launch::async, [] { return listMap("passwd"); });
    const Texts all = listMap("passwd");
    EXPECT_EQ(all.size(), ALL);
    EXPECT_EQ(other.get(), all);
    EXPECT_EQ(restOf(session, USERS).size(), ALL - 15) << "the broken listing goes on";
    editZones("for n in range(101, 141): sam.delete(profile_dn('User', 'user%04d' % n))");
}

TEST_F(Listings, EndWithAnErrorWhileAZoneIsMissing) {
    editZones(
        "add_group('webteam'); sam.add_remove_group_members('webteam', ['ann'])\n"
        "add_profile('Group', 'webteam', 'webteam', 'web', dict(login='webteam', gid=41000))");
    startAgent("web");
    const ADObject ann = findUserByUnixName("ann");
    fetchGroups(ann, defaultOps);
    const auto protectTopZone = [](const std::string& denial) {
        applyLdif("dn: " + sampleZoneDN("global") +
                  "\nchangetype: modify\nreplace: nTSecurityDescriptor\nnTSecurityDescriptor: D:" +
                  denial + "(A;;GA;;;SY)(A;;GR;;;AU)");
        emptyCache();
        clearZoneHierarchy();
        loadZoneHierarchy();
    };
    protectTopZone("(D;;RPLCLORC;;;" + loadSetting("hostsid") + ")");
    for (const char* zoneGroups : {"100", "1"}) {
        Props().setProperty("quorad.zone.group.count", zoneGroups);
        ann.erase("_unixGroups");
        EXPECT_TRUE(refreshUnixGroups(ann));
        EXPECT_THAT(valuesIn(ann, "_unixGroups"), ElementsAre("webteam"));
    }
    EXPECT_THROW(getUserGroupsByUser(ann), ZORVException);
    EXPECT_THROW(getUserGroupsByZone(ann), ZORVException);
    editZones("sam.delete(profile_dn('Group', 'webteam', 'web'))");
    EXPECT_THROW(listMap("group"), LDAPException);
    EXPECT_THROW(SessionData().nextItem(DSObjectType_Project), LDAPException);
    EXPECT_THROW(searchGroupsFrom(40003, {.walkDepths = true}), LDAPException);
    protectTopZone("");
    EXPECT_EQ(listMap("group").size(), 4u);
}

TEST_F(Listings, EndWithAnErrorWhileAPartOfTheRolesIsMissing) {
    const std::string store = ",CN=SystemAuthorization,CN=Authorization," + sampleZoneDN("europe");
    const std::string tasks = "CN=AzTaskObjectContainer-SystemAuthorization" + store;
    editZones("sam.rename('" + tasks + "', 'CN=mislaid" + store + "')");
    startAgent("web");
    EXPECT_THROW(listMap("passwd"), TryAgainException);
    EXPECT_THROW(lookUpInMap("passwd", "ann"), TryAgainException);
    editZones("sam.rename('CN=mislaid" + store + "', '" + tasks + "')");
    EXPECT_EQ(lookUpInMap("passwd", "ann").size(), 1u);
}

class BrokenListings : public ListingsInZone {};
INSTANTIATE_TEST_SUITE_P(, BrokenListings, testing::Values("rfc2307", "web"));

TEST_P(BrokenListings, EndWithAnErrorAndTheNextOneIsWhole) {
    startAgent(GetParam());
    const auto searches = std::make_shared<std::atomic<int>>(0);
    emptyCache();
    searchHook.fill([searches](std::string_view, Texts&) { ++*searches; });
    const Texts all = listMap("passwd");
    awaitBackgroundWork();

    emptyCache();
    *searches = *searches / 2;
    searchHook.fill([this, searches](std::string_view, Texts&) {
        if (--*searches == 0) stopController("DC1");
    });
    EXPECT_THROW(listMap("passwd"), ZORVException);
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing);

    searchHook.fill({});
    goOnline();
    EXPECT_EQ(listMap("passwd"), all);
}

class ListingsOfAccounts : public ListingsInZone {
protected:
    // Calls `fault` before each search for the zone's users but the first.
    static void afterFirstPage(const std::function<void()>& fault) {
        const std::string all =
            getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->getEnumerationFilter(USERS);
        const auto pages = std::make_shared<std::atomic<int>>(0);
        searchHook.fill([=](std::string_view filter, Texts&) {
            if (containsNoCase(filter, all) && ++*pages > 1) fault();
        });
    }
};
INSTANTIATE_TEST_SUITE_P(, ListingsOfAccounts, testing::Values("auto", "sfu"));

TEST_P(ListingsOfAccounts, EndWithAnErrorWhenAPageIsMissing) {
    const bool isAuto = GetParam() == std::string("auto");
    configure(isAuto ? "quorad.paged.search.max: 50\n" : "quorad.paged.search.max: 1\n");
    startAgent(GetParam());
    afterFirstPage([] { throw LDAPException("refused", LDAP_ADMINLIMIT_EXCEEDED); });
    EXPECT_THROW(listMap("passwd"), LDAPException);
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing);

    emptyCache();
    std::once_flag once;
    afterFirstPage([&] { std::call_once(once, [&] { stopController("DC1"); }); });
    EXPECT_THROW(listMap("passwd"), ZORVException);
    EXPECT_EQ(checkSearchMarker(USERS), MarkerStatus::Missing);

    searchHook.fill({});
    goOnline();
    const Texts all = listMap("passwd");
    EXPECT_THAT(all, testing::IsSupersetOf(lookUpEach("passwd", USER_NAMES)));
    EXPECT_THAT(namesOf(all), testing::IsSupersetOf({"ann", "bob"}));
}

}  // namespace
