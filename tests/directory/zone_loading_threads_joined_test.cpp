// Loading the zone hierarchy, also when that goes wrong.

#include <filesystem>
#include <thread>

#include "base/access/pam_lists.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/dns/test_clock.h"
#include "base/foundation/setting.h"
#include "base/foundation/test_log.h"
#include "base/membership/group_members.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/unix_groups.h"
#include "base/schemas/rfc2307_schema.h"
#include "base/schemas/startup.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/find.h"
#include "base/zones/extend.h"
#include "base/zones/hierarchy.h"
#include "base/zones/schema_registry.h"
#include "tests/agent_console/account_entries.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"

using namespace std::chrono_literals;
using namespace zorv;
using testing::HasSubstr;

namespace {

constexpr char STOP_MARKER[] = "/var/velmorix/do_stop_quorad";

// An item that a sample zone has in the place of another, for the length of a scope.
class ChangedItem final {
public:
    // Either item may be empty.
    ChangedItem(std::string zone, std::string before, std::string after)
        : m_zone(std::move(zone)), m_before(std::move(before)), m_after(std::move(after)) {
        swap(m_before, m_after);
    }
    ~ChangedItem() { swap(m_after, m_before); }

private:
    void swap(const std::string& out, const std::string& in) const {
        applyLdif("dn: " + sampleZoneDN(m_zone) + "\nchangetype: modify\n" +
                  (out.empty() ? "" : "delete: description\ndescription: " + out + "\n-\n") +
                  (in.empty() ? "" : "add: description\ndescription: " + in + "\n-\n"));
    }

    const std::string m_zone, m_before, m_after;
};

std::string linkTo(const std::string& zone) {
    return "parentLink:" + ldbValue(sampleZoneDN(zone), "objectGUID") + "@corp.test";
}

std::string linkToNothing() {
    return "parentLink:" + Guid::generate().toRealMSString() + "@corp.test";
}

std::string keyOf(const std::vector<std::string>& zones) {
    std::vector<std::string> guids;
    for (const std::string& zone : zones)
        guids.push_back(Guid::fromString(ldbValue(sampleZoneDN(zone), "objectGUID")).toString());
    return joinStrings(guids, ":");
}

std::string idOf(const std::string& account, const char* category, const char* id,
                 CacheOps ops = defaultOps) {
    return find("CN=" + account + ",OU=Staff,DC=corp,DC=test", *getAttributesForCategory(category),
                ops)
        .getString(id);
}

class ZoneLoading : public SampleAgentTest {
protected:
    // The agent runs, and knows nothing of its zones but the key of the last run.
    void startInWeb(const std::string& savedKey = {}) {
        startAgent("web");
        forgetZones();
        if (!savedKey.empty()) saveSetting("zonehier", savedKey, SettingAccess::open);
    }

    static void forgetZones() {
        dcCache().flush(ZorvCache::Force::yes);
        clearZoneHierarchy();
    }

    const std::string m_wholeKey =
        keyOf({"global", "europe", "web", "host1.corp.test:zone,CN=Computers,CN=web"});
};

}  // namespace

TEST_F(ZoneLoading, FindsAllLevelsAndTellsWhenTheyAreOthers) {
    startInWeb();
    EXPECT_FALSE(loadZoneHierarchy());
    const auto zones = getZoneHierarchy();
    EXPECT_TRUE(zones->isHierarchical() && zones->isComplete());
    EXPECT_EQ(loadSettingFileOnly("zonehier"), m_wholeKey);
    EXPECT_EQ(zones->getZoneInformation(true),
              "======== Zone Information ========\n" + sampleZoneDN("global") +
                  " (Type: Hierarchical Standard Zone)\n" + sampleZoneDN("europe") +
                  " (Type: Hierarchical  RFC2307 Standard Zone)\n" + sampleZoneDN("web") +
                  " (Type: Hierarchical Standard Zone)\nCN=host1.corp.test:zone,CN=Computers," +
                  sampleZoneDN("web") + " (Type: Hierarchical  Computer Zone)\n");
    EXPECT_EQ(zones->getParentZoneDN(), sampleZoneDN("europe"));
    EXPECT_EQ(zones->getMfaCloudUrl(), "https://mfa.corp.test/");
    EXPECT_EQ(zones->getMfaTenantId(), "EUROPE");
    EXPECT_EQ(zones->getDomainIdFromMap("OTHER.TEST"), "4,5");
    EXPECT_EQ(zones->computer().getString("sAMAccountName"), "host1$");

    const ChangedItem moved("web", linkTo("europe"), linkTo("global"));
    forgetZones();
    // The news is kept for the agent, whoever has set off the load.
    EXPECT_EQ(loadedZoneHierarchy()->getSchemaDepth(), 2);
    EXPECT_TRUE(loadZoneHierarchy());
    EXPECT_FALSE(loadZoneHierarchy());
}

TEST_F(ZoneLoading, KeepsNoKeyOfAClassicZone) {
    saveSetting("zonehier", "old", SettingAccess::open);
    startAgent();
    EXPECT_EQ(getZoneHierarchy()->kind(), ZoneKind::classic);
    EXPECT_FALSE(settingExists("zonehier"));
    stopAgent();
    EXPECT_EQ(zoneKind(), ZoneKind::notLoaded);
    EXPECT_EQ(lastKnownZoneKind(), ZoneKind::classic);
}

TEST_F(ZoneLoading, IsFinishedLaterWhenTheControllerStops) {
    ShiftedClock clock;
    startInWeb("old");
    // The controller goes when the computer zone and the first parent have been read.
    registerSchema(RFC_2307_SCHEMA, [this](int version, const std::string& dn, int level) {
        stopController("DC1");
        return std::make_shared<VXQSchemaR2>(version, dn, level);
    });
    const auto results = std::make_shared<std::vector<bool>>();
    loadZoneHierarchyUntilComplete([results](bool changed) { results->push_back(changed); });
    startSchemas();
    EXPECT_EQ(getZoneHierarchy()->kind(), ZoneKind::notLoaded);
    EXPECT_EQ(getZoneHierarchy()->schemas().size(), 1);
    EXPECT_EQ(loadSettingFileOnly("zonehier"), "old");
    EXPECT_THAT(*results, testing::IsEmpty());

    goOnline();
    clock.advance(31s);
    awaitBackgroundWork();
    EXPECT_THAT(*results, testing::ElementsAre(true));
    EXPECT_EQ(loadSettingFileOnly("zonehier"), m_wholeKey);
    EXPECT_EQ(idOf("bob", "Person", "_Uid"), "33002");
    stopAgent();
}

TEST_F(ZoneLoading, SavesNothingWhileAZoneIsMissing) {
    ShiftedClock clock;
    configure("quorad.exit.on.incomplete.zone.hierarchy: true");
    startInWeb();
    const std::string lost = linkToNothing();
    const struct {
        std::string zone, before, after, warning;
        int deepest;
    } cases[] = {
        {"web", linkTo("europe"), lost, "Cannot fetch parent zone of", 1},
        {"europe", linkTo("global"), lost, "Cannot fetch parent zone of", 2},
        {"europe", "schema:VXQ_RFC_2307", "schema:Future", "Unknown schema of zone CN=europe", 2},
        {"global", "", linkTo("web"), "form a circle", 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.after);
        {
            const ChangedItem broken(c.zone, c.before, c.after);
            const CapturedLog log("WARN");
            forgetZones();
            EXPECT_FALSE(loadZoneHierarchy());
            EXPECT_FALSE(getZoneHierarchy()->isComplete());
            EXPECT_EQ(getZoneHierarchy()->getSchemaDepth(), c.deepest);
            EXPECT_EQ(loadSettingFileOnly("zonehier"), m_wholeKey);
            EXPECT_THAT(log.text(), HasSubstr(c.warning));
            EXPECT_TRUE(std::filesystem::remove(STOP_MARKER));
        }
        // The next retry sees the repair, although the zones are in the cache.
        clock.advance(30s);
        EXPECT_FALSE(loadZoneHierarchy());
        EXPECT_TRUE(getZoneHierarchy()->isComplete());
        EXPECT_FALSE(std::filesystem::exists(STOP_MARKER));
    }
    // Its threads read the clock.
    stopAgent();
}

TEST_F(ZoneLoading, TakesNoCachedIdentityAwayWhileItsZoneIsMissing) {
    configure("quorad.cache.refresh: 0");
    startAgent("web");
    EXPECT_EQ(idOf("ann", "Person", "_Uid"), "30001");
    EXPECT_EQ(idOf("staff", "Group", "_Gid"), "40001");
    EXPECT_EQ(idOf("cy", "Person", "_Uid"), "31003");
    withAccounts("ZONES = {'dan': '" + sampleZoneDN("web") + "', 'fay': '" +
                 sampleZoneDN("global") + R"py('}
for name, zone in ZONES.items():
    user(name)
    join('company', name)
    sam.add({'dn': f'CN={name},CN=Users,{zone}',
        'objectClass': 'serviceConnectionPoint', 'displayName': '$ZorvUserVersion4',
        'keywords': ['parentLink:' + sid(name), f'login:{name}', f'uid:{31000 + ord(name[0])}',
                     'gid:40001', 'home:/home/%{pgroup}', 'shell:/bin/sh', 'gecos:-']}))py");
    EXPECT_EQ(idOf("dan", "Person", "_Uid"), "31100");
    EXPECT_EQ(idOf("fay", "Person", "_Uid"), "31102");

    // The host may no longer read the zone that both have their ids from.
    const std::string denial = "(D;;RPLCLORC;;;" + loadSetting("hostsid") + ")";
    const std::string change =
        "dn: " + sampleZoneDN("global") +
        "\nchangetype: modify\nreplace: nTSecurityDescriptor\nnTSecurityDescriptor: D:";
    applyLdif(change + denial + "(A;;GA;;;SY)(A;;GR;;;AU)");
    clearZoneHierarchy();
    EXPECT_FALSE(loadZoneHierarchy());
    EXPECT_FALSE(getZoneHierarchy()->isComplete());
    EXPECT_EQ(loadSettingFileOnly("zonehier"), m_wholeKey);
    for (const char* state : {"as they were", "changed"}) {
        EXPECT_EQ(idOf("ann", "Person", "_Uid", refreshOps), "30001") << state;
        EXPECT_EQ(idOf("staff", "Group", "_Gid", refreshOps), "40001") << state;
        // His own profile can be read, but has a variable of that zone.
        EXPECT_EQ(idOf("cy", "Person", "_Uid", refreshOps), "31003") << state;
        // His has the name of a group of that zone. A refused logon reads him this way.
        EXPECT_EQ(idOf("dan", "Person", "_Uid", CacheOps::store), "31100") << state;
        const ADObject company = findGroupByUnixName("company", PrivateGroups::exclude);
        EXPECT_EQ(refreshGroupUsers(company, refreshOps), MemberFetch::rebuilt);
        EXPECT_THAT(groupEntryByName("company"), HasSubstr(",dan,dee,fay")) << state;
        // Each logon changes an account too.
        withAccounts("for name in ('ann', 'dan', 'staff'): change(name, 'description', 'x')");
    }
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_EQ(idOf("cy", "Person", "_Uid"), "") << "not an error, which would end a listing";

    applyLdif(change + "(A;;GA;;;SY)(A;;GR;;;AU)");
    EXPECT_FALSE(loadZoneHierarchy());
    EXPECT_TRUE(getZoneHierarchy()->isComplete());
}

TEST_F(ZoneLoading, KeepsTheOtherGroupsWhenThePrimaryGroupsZoneIsMissing) {
    // Zones that were read a moment ago are read again.
    configure("quorad.cache.refresh: 0");
    startAgent("web");
    const ADObject ann = findUserByUnixName("ann");
    const ADObject primary = findGroupByGID(40001, PrivateGroups::exclude);
    ASSERT_TRUE(isUsable(primary));
    fetchGroups(ann, defaultOps);
    ASSERT_TRUE(refreshUnixGroups(ann));
    const ChangedItem broken("europe", linkTo("global"), linkToNothing());
    clearZoneHierarchy();
    loadZoneHierarchy();
    for (const char* state : {"all groups cached", "without the primary group"}) {
        EXPECT_TRUE(refreshUnixGroups(ann)) << state;
        EXPECT_THAT(ann["_UnixGroups"].getValues(), testing::Contains("company")) << state;
        dcCache().flush(primary);
    }
}

TEST_F(ZoneLoading, GivesNoIdentityFromBeyondAZoneOfUnknownSchema) {
    ShiftedClock clock;
    configure("quorad.cache.refresh: 0\npam.deny.change.shell: false\npam.deny.groups: sysadmins");
    startAgent("web");
    EXPECT_EQ(idOf("cy", "Person", "_Uid"), "31003");
    {
        const ChangedItem broken("europe", "schema:VXQ_RFC_2307", "schema:Future");
        clearZoneHierarchy();
        EXPECT_EQ(idOf("cy", "Person", "_Uid", refreshOps), "31003");

        forgetZones();
        EXPECT_EQ(idOf("cy", "Person", "_Uid"), "");
        EXPECT_THROW(findUserByUID(31003), LDAPException);
        EXPECT_EQ(GetUserNameByUid(0), "root");
        // The joined zone has all of dee's profile, but the missing zone names the denied group.
        EXPECT_EQ(idOf("dee", "Person", "_Uid"), "32004");
        EXPECT_EQ(askPamLists(findUserByADName("dee")), std::nullopt);
    }
    clock.advance(40s);
    loadZoneHierarchy();
    EXPECT_EQ(idOf("cy", "Person", "_Uid"), "31003");

    const ChangedItem broken("host1.corp.test:zone,CN=Computers,CN=web",
                             "schema:Dynamic_Schema_2_0", "schema:Future");
    forgetZones();
    EXPECT_EQ(idOf("bob", "Person", "_Uid"), "");
    stopAgent();
}

TEST_F(ZoneLoading, FollowsAZoneThatIsRenamed) {
    const auto rename = [](const std::string& from, const std::string& to) {
        applyLdif("dn: " + sampleZoneDN(from) + "\nchangetype: modrdn\nnewrdn: CN=" + to +
                  "\ndeleteoldrdn: 1");
    };
    startAgent("web");
    rename("europe", "emea");
    EXPECT_EQ(idOf("admins", "Group", "_UnixName", refreshOps), "sysadmins");
    rename("emea", "europe");
    const ExtSchemaPtr europe = getZoneHierarchy()->getSchema(2);
    EXPECT_FALSE(europe->findExtByName("cooper", "Person", CacheOps::none).isNull());
}

TEST_F(ZoneLoading, LetsAZoneBlockTheGroupsOfItsParents) {
    const ChangedItem blocking("europe", "", "block.parent.zgroup:True");
    startAgent("web");
    const auto zones = getZoneHierarchy();
    for (int level = 0; level <= 3; ++level)
        EXPECT_EQ(zones->getSchema(level)->hasSchemaFlag(DSObjectType_Group), level == 3) << level;
    EXPECT_TRUE(zones->getSchema(3)->findExtById(40001, "Group", defaultOps).isNull());
    EXPECT_FALSE(zones->getSchema(3)->findExtById(30001, "Person", defaultOps).isNull());
}

TEST_F(ZoneLoading, NeverShowsAReaderOnlySomeLevels) {
    startInWeb();
    const ADObject bob =
        dcBinding()->fetch("CN=bob,OU=Staff,DC=corp,DC=test", *getAttributesForCategory("Person"),
                           CacheOps::unprepared);
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([user = bob.clone()] {
            const ScopedExtensionsFilter filter(user, ExtType::user);
            for (int round = 0; round < 30; ++round) {
                EXPECT_EQ(fetchAndExtend(user, nullptr, defaultOps).getString("_Uid"), "33002");
                if (round % 5 == 0) clearZoneHierarchy();
            }
        });
}
