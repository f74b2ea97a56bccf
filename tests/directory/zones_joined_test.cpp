// What the sample zones make of users and groups.

#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/dns/test_clock.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"
#include "base/foundation/test_log.h"
#include "base/membership/group_members.h"
#include "base/object/unix_id.h"
#include "base/schemas/test_sample_zones.h"
#include "base/schemas/vxq_schema.h"
#include "base/users/find.h"
#include "base/zones/extend.h"
#include "base/zones/hierarchy.h"
#include "base/zones/schema_registry.h"
#include "base/zones/slots.h"
#include "base/zones/zone_helpers.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/search_hook.h"

using namespace zorv;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

using Zones = SampleAgentTest;

std::string dnOf(const std::string& account) {
    return "CN=" + account + (account.starts_with("user") ? ",OU=People" : ",OU=Staff") +
           ",DC=corp,DC=test";
}

// As the directory has it, without zone data.
ADObject plainAccount(const std::string& name) {
    const ADObject object =
        dcBinding()->fetch(dnOf(name), *getAttributesForCategory("Person"), CacheOps::unprepared);
    object[PN::ZORV_EXTENSIONSFILTER] = object.category() == "Group" ? 4 : 1;
    return object;
}

// Name, ids, home and shell, as far as the object has them.
std::string profileOf(const ADObject& object) {
    if (!isUsable(object) || !object.hasValue(PN::ZORV_UNIXNAME)) return "none";
    std::string text = object.getString(PN::ZORV_UNIXNAME);
    for (const char* id : {PN::ZORV_UID, PN::ZORV_GID})
        if (const auto value = getUnixId(object, id)) text += " " + std::to_string(*value);
    for (const char* path : {PN::ZORV_HOMEDIRECTORY, PN::ZORV_LOGINSHELL})
        if (object.hasValue(path)) text += " " + object.getString(path);
    return text;
}

ADObject extended(const std::string& account, CacheOps ops = defaultOps) {
    return fetchAndExtend(plainAccount(account), dcBinding(), ops);
}

// A user's extension object in a hierarchical zone of the product's own format.
std::string profileLdif(const std::string& dn, const std::string& account,
                        const std::vector<std::string>& items) {
    return "dn: " + dn + "\nobjectClass: serviceConnectionPoint\ndisplayName: $ZorvUserVersion4" +
           "\nkeywords: parentLink:" + ldbValue(dnOf(account), "objectSid") +
           "\nkeywords: " + joinStrings(items, "\nkeywords: ") + "\n\n";
}

std::string deletion(const std::string& dn) { return "dn: " + dn + "\nchangetype: delete\n\n"; }

std::vector<std::string> listing(int zoneLevel, DSObjectType type) {
    const ExtSchemaPtr schema = getZoneHierarchy()->getSchema(zoneLevel);
    SessionLevel level;
    level.started = true;
    const auto rest = [&] {
        std::vector<std::string> names;
        for (ADObject item; !(item = schema->nextItem(level, type)).isNull();)
            names.push_back(item.getString(PN::ZORV_UNIXNAME));
        EXPECT_TRUE(level.listEnded);
        return names;
    };
    // A listing that is started again in its midst begins at its first object.
    schema->nextItem(level, type);
    schema->startList(level, type);
    const std::vector<std::string> names = rest();
    schema->startList(level, type);
    EXPECT_EQ(rest(), names);
    return names;
}

// A zone whose controller is too slow.
class SilentSchema final : public VXQSchema {
public:
    SilentSchema() : VXQSchema(6, STANDARD_SCHEMA, sampleZoneDN("silent"), COMPUTER_ZONE_LEVEL) {}

    ADObject fetchExtension(const ADObject&, const ADBindPtr&, CacheOps) override {
        if (answersForOwnData) return nullptr;
        throw LDAPException("timed out", -5);
    }
    ADObject findExtByFilter(const std::string&, std::string_view, CacheOps,
                             const GuidList&) override {
        throw LDAPException("timed out", -5);
    }

    bool answersForOwnData = false;
};

}  // namespace

TEST_F(Zones, GiveTheSampleAccountsTheirProfiles) {
    const struct {
        std::string zone, account, profile;
        int depth = 1;
    } cases[] = {
        {"classic", "ann", "ann 10001 20001 /home/ann /bin/bash"},
        {"classic", "admins", "admins 20004"},
        {"classic", "eve", "none"},
        {"rfc2307", "bob", "bob 11002 21002 /export/bob /bin/sh"},
        {"rfc2307", "staff", "staff 21001"},
        // Inherited whole, and overridden in parts at one, two and three levels.
        {"web", "staff", "staff 40001", 3},
        {"web", "cy", "cooper 31003 2147483648 /home/%{user} %{shell}", 2},
        {"web", "developers", "developers 42002", 1},
        {"web", "admins", "sysadmins 40004", 2},
        {"web", "ann", "ann 30001 40001 /srv/web/ann /bin/dash", 1},
        {"web", "bob", "bob 33002 42002 /home/%{user} /bin/sh", 0},
        {"web", "dee", "dee 32004 40003 /home/dee /bin/bash", 1},
        // A nearer zone has the uid; has the name; no level completes the profile.
        {"web", "user0001", "none"},
        {"web", "user0002", "none"},
        {"web", "user0003", "none"},
        // Without the nearer zones there is no conflict and no override.
        {"europe", "user0001", "user0001 32004 40001 /home/user0001 /bin/sh", 2},
        {"europe", "user0002", "none"},
        {"europe", "bob", "bob 30002 40002 /home/%{user} /bin/sh", 2},
        {"europe", "dee", "none"},
    };
    std::string joined;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.account + " in " + c.zone);
        if (std::exchange(joined, c.zone) != c.zone) {
            stopAgent();
            outputOf("rm -rf /var/velmorix/*.cache* /var/velmorix/*.idx*");
            startAgent(c.zone);
        }
        // From the directory, and then through the index of extension objects.
        for (int pass = 0; pass < 2; ++pass) {
            const ADObject object = extended(c.account);
            EXPECT_EQ(profileOf(object), c.profile);
            if (!object.isNull()) {
                EXPECT_EQ(object.getInt(PN::ZORV_DEPTH, -1), c.depth);
            }
        }
    }
}

TEST_F(Zones, FindTheirObjectsAtEachLevel) {
    configure("quorad.paged.search.max: 2");
    startAgent("web");
    const auto zones = getZoneHierarchy();
    const auto userAt = [&](int level, uint32_t uid) {
        return profileOf(zones->getSchema(level)->findByUnixID(uid, "Person", defaultOps));
    };
    EXPECT_EQ(userAt(0, 33002), "bob 33002 42002 /home/bob /bin/sh");
    EXPECT_EQ(userAt(2, 31003), "cooper 31003 31003 /home/cooper /bin/bash");
    EXPECT_EQ(userAt(3, 32004), "none");
    EXPECT_FALSE(ExtensionObjectHelper::instance().indexOf(plainAccount("bob"), 0).isNull());

    EXPECT_THAT(listing(1, DSObjectType_User), UnorderedElementsAre("ann", "bob", "dee"));
    EXPECT_THAT(listing(3, DSObjectType_Group),
                UnorderedElementsAre("staff", "developers", "company", "sysadmins"));
    EXPECT_THAT(listing(0, DSObjectType_Group), ElementsAre());
    EXPECT_EQ(zones->getSchema(3)->getEnumerationSearch(DSObjectType_Group, 0).size(), 4u);

    std::vector<std::string> stored;
    zones->getSchema(3)->populateCache(
        DSObjectType_Group, "(keywords=login:*s)",
        [&](const ADObject& group) { stored.push_back(group.getString(PN::ZORV_UNIXNAME)); });
    EXPECT_THAT(stored, UnorderedElementsAre("developers", "sysadmins"));
    EXPECT_EQ(Props().getInt(PN::QUORAD_ZONE_GROUP_COUNT, 0), 2);

    const ADObject ann = plainAccount("ann"), eve = plainAccount("eve");
    for (const char* skips : {"false", "true"}) {
        configure(VS("quorad.schema.extensions.search.skip.displayname.filter: %s", skips));
        const auto found = zones->getSchema(2)->getExtensionObjects(
            {ann.toString(), eve.sid().toMSString(), "CN=contact"}, nullptr, defaultOps,
            ExtType::user);
        ASSERT_EQ(found.size(), 1) << skips;
        EXPECT_EQ(found[0].getString(PN::ZORV_MANAGEDBY), ann.sid().toDN());
    }

    configure("quorad.user.name.max.exceed.disallow: true\nquorad.user.name.max.override: 3");
    EXPECT_NE(profileOf(extended("ann")), "none");
    EXPECT_EQ(profileOf(extended("cy")), "none");
}

TEST_F(Zones, NeverTakeASilentLevelForAnEmptyOne) {
    startAgent("web");
    const auto loaded = getZoneHierarchy();
    const auto silent = std::make_shared<SilentSchema>();
    publishZoneHierarchy(
        {.levels = {silent, loaded->getSchema(1), loaded->getSchema(2), loaded->getSchema(3)},
         .kind = ZoneKind::hierarchical,
         .complete = true,
         .zone = loaded->zone()});
    // The second time only the search for a conflict fails.
    for (const bool answers : {false, true}) {
        silent->answersForOwnData = answers;
        ADObject bob = plainAccount("bob");
        EXPECT_THROW(extendWithObjectBinding(bob, defaultOps), LDAPException);
        EXPECT_EQ(profileOf(bob), "none");
        EXPECT_THROW(listing(3, DSObjectType_User), LDAPException);
        EXPECT_THROW(loaded->getSchema(3)->populateCache(DSObjectType_User, ""), LDAPException);
    }
}

TEST_F(Zones, GiveAnIdentityOnlyAfterItsChecks) {
    startAgent();
    postExtendObjectSlot().fill([](ADObject&, CacheOps) { throw LDAPException("timed out", -5); });
    ADObject ann = plainAccount("ann");
    EXPECT_THROW(extendWithObjectBinding(ann, defaultOps), LDAPException);
    EXPECT_EQ(profileOf(ann), "none");
}

TEST_F(Zones, FollowChangesBehindTheCache) {
    configure("quorad.cache.refresh: 0");
    startAgent("web");
    const std::string users = ",CN=Users," + sampleZoneDN("web");
    const std::vector<std::string> rest{"gid:1", "home:/h", "shell:/s", "login:four"};
    const auto with = [&](const char* uid) {
        auto items = rest;
        items.push_back(uid);
        return items;
    };
    applyLdif(profileLdif("CN=first" + users, "user0004", with("uid:1")));
    ADObject user = extended("user0004", refreshOps);
    EXPECT_EQ(profileOf(user), "four 1 1 /h /s");

    // The index now leads to an object that is gone.
    applyLdif(deletion("CN=first" + users) +
              profileLdif("CN=second" + users, "user0004", with("uid:2")));
    EXPECT_EQ(profileOf(extended("user0004", refreshOps)), "four 2 1 /h /s");

    // And now to one that extends another user.
    applyLdif("dn: CN=second" + users +
              "\nchangetype: modify\nreplace: keywords\nkeywords: uid:3\n" +
              "keywords: parentLink:" + ldbValue(dnOf("user0005"), "objectSid"));
    extendWithObjectBinding(user, refreshOps);
    EXPECT_EQ(profileOf(user), "none");
    applyLdif(deletion("CN=second" + users));
}

TEST_F(Zones, GiveAGroupsMembersWhatEachGetsAlone) {
    const struct {
        std::string account, profile;
    } members[] = {
        // The zone web gives this uid to the next one.
        {"user0010", "none"},
        {"user0011", "new 37000 1 /h /s"},
        // These two lose their profiles in web below.
        {"user0012", "changed 37012 1 /h /s"},
        {"user0013", "none"},
        // These two had other SIDs, to which their profiles in web link.
        {"user0014", "moved 38014 1 /h /s"},
        {"user0015", "moved2 38015 1 /h /s"},
        // Nobody has the name of this one: the user of that name in web was renamed.
        {"user0016", "heir 37016 1 /h /s"},
    };
    const auto profile = [](const std::string& zone, const std::string& cn, const std::string& user,
                            std::vector<std::string> items) {
        if (items.size() > 1) items.insert(items.end(), {"gid:1", "home:/h", "shell:/s"});
        return profileLdif("CN=" + cn + ",CN=Users," + sampleZoneDN(zone), user, items);
    };
    const auto withFormerSid = [](std::string ldif, const std::string& user) {
        const std::string sid = ldbValue(dnOf(user), "objectSid");
        return ldif.replace(ldif.find(sid), sid.size(), "S-1-5-21-1-2-3-" + user.substr(6));
    };
    withAccounts(R"py(
from samba.ndr import ndr_pack
group("team", GLOBAL, *["user%04d" % number for number in range(10, 17)]); join("company", "team")
for name in "user0014", "user0015":
    former = ldb.Message(ldb.Dn(sam, dn(name)))
    former["sIDHistory"] = ldb.MessageElement(ndr_pack(dom_sid("S-1-5-21-1-2-3-" + name[6:])),
                                              ldb.FLAG_MOD_REPLACE, "sIDHistory")
    sam.modify(former, ["relax:0"])
)py");
    applyLdif(profile("global", "old", "user0010", {"login:old", "uid:37000"}) +
              profile("web", "new", "user0011", {"login:new", "uid:37000"}) +
              profile("global", "changed", "user0012", {"login:changed", "uid:37012"}) +
              profile("web", "changed", "user0012", {"uid:37399"}) +
              profile("web", "gone", "user0013", {"login:gone", "uid:37013"}) +
              profile("global", "moved", "user0014", {"login:moved", "uid:37014"}) +
              withFormerSid(profile("web", "moved", "user0014", {"uid:38014"}), "user0014") +
              withFormerSid(profile("web", "moved2", "user0015", {"login:moved2", "uid:38015"}),
                            "user0015") +
              profile("global", "heir", "user0016", {"login:heir", "uid:37016"}) +
              profile("web", "heir", "user0017", {"login:renamed", "uid:37017"}));
    ShiftedClock clock;
    startAgent("web");
    const auto fetchMembers = [] {
        std::atomic<int> searches = 0;
        searchHook.fill([&](auto, auto&) { ++searches; });
        const ADObject team = findGroupByADName("team", refreshOps);
        EXPECT_EQ(refreshGroupUsers(team, refreshOps), MemberFetch::rebuilt);
        searchHook.fill({});
        return searches.load();
    };
    fetchMembers();
    EXPECT_EQ(profileOf(dcCache().fetch(plainAccount("user0012").guid())), "changed 37399 1 /h /s");

    const std::string users = ",CN=Users," + sampleZoneDN("web");
    applyLdif(deletion("CN=changed" + users) + deletion("CN=gone" + users));
    clock.advance(std::chrono::seconds(10));
    // Each member alone would need several.
    EXPECT_LT(fetchMembers(), 25);
    const auto expectMembers = [] {
        EXPECT_THAT(valuesIn(findGroupByADName("team"), "_Members"),
                    ElementsAre("changed", "heir", "moved", "moved2", "new"));
    };
    expectMembers();
    configure("quorad.fetch.object.count: 3");
    clock.advance(std::chrono::seconds(10));
    fetchMembers();
    expectMembers();
    for (const auto& member : members) {
        const ADObject account = plainAccount(member.account);
        // The member without any profile was not fetched again, and its copy just grows old.
        if (member.account != "user0013") {
            EXPECT_EQ(profileOf(dcCache().fetch(account.guid())), member.profile) << member.account;
        }
        EXPECT_EQ(profileOf(extended(member.account, refreshOps)), member.profile)
            << member.account << " alone";
    }
    withAccounts("sam.delete(dn('team'))");
}

TEST_F(Zones, FollowTheAccountsThatTheyNameByDN) {
    const auto move = [](const std::string& rdn, const std::string& from, const std::string& to) {
        applyLdif("dn: " + rdn + ",OU=" + from + ",DC=corp,DC=test\nchangetype: modrdn\nnewrdn: " +
                  rdn + "\ndeleteoldrdn: 1\nnewsuperior: OU=" + to + ",DC=corp,DC=test");
    };
    const auto addJohn = [](const std::string& account) {
        applyLdif("dn: CN=john,OU=Staff,DC=corp,DC=test\nobjectClass: user\nsAMAccountName: " +
                  account + "\nuserAccountControl: 512");
    };
    addJohn("john1");
    applyLdif("dn: CN=john,CN=Users," + sampleZoneDN("version2") +
              "\nobjectClass: serviceConnectionPoint\ndisplayName: $ZorvUserVersion2\n" +
              "managedBy: CN=john,OU=Staff,DC=corp,DC=test\nkeywords: uid:13002\n" +
              "keywords: gid:23001\nkeywords: home:/h\nkeywords: shell:/s\n" +
              "keywords: unix_enabled:True");
    ShiftedClock clock;
    startAgent("version2");
    EXPECT_EQ(profileOf(findUserByUnixName("ann")), "ann 13001 23001 /home/ann /bin/bash");
    EXPECT_EQ(findUserByUID(13002).getString("sAMAccountName"), "john1");
    EXPECT_THAT(listing(1, DSObjectType_User), UnorderedElementsAre("ann", "john"));

    // The new account has only the DN of the old one.
    applyLdif(deletion("CN=john,OU=Staff,DC=corp,DC=test"));
    addJohn("john2");
    move("CN=ann", "Staff", "People");
    move("CN=staff", "Staff", "People");
    clock.advance(std::chrono::seconds(10));
    EXPECT_EQ(profileOf(findUserByADName("john2")), "none");
    for (int hours = 1; hours <= 2; ++hours) {
        clock.advance(std::chrono::minutes(61));
        EXPECT_THAT(listing(1, DSObjectType_User), ElementsAre("ann"));
        EXPECT_EQ(profileOf(findUserByUID(13001)), "ann 13001 23001 /home/ann /bin/bash");
        EXPECT_EQ(profileOf(findGroupByGID(23001, PrivateGroups::exclude)), "staff 23001");
        EXPECT_FALSE(isUsable(findUserByUID(13002)));
        EXPECT_EQ(profileOf(findUserByADName("john2")), "none");
    }
    move("CN=ann", "People", "Staff");
    move("CN=staff", "People", "Staff");
}

TEST_F(Zones, PassOverProfilesThatAreNobodysAnswer) {
    const std::string users = ",CN=Users," + sampleZoneDN("web");
    const std::vector<std::string> rest{"gid:1", "home:/h", "shell:/s"};
    const auto with = [&](std::vector<std::string> items) {
        items.insert(items.end(), rest.begin(), rest.end());
        return items;
    };
    // A deleted user's profiles, and one that has kept its name when its user was renamed.
    std::string ldif =
        profileLdif("CN=late" + users, "user0021", with({"login:other", "uid:37101"}));
    for (int number = 0; number < 8; ++number) {
        std::string orphan = profileLdif(VS("CN=orphan%d", number) + users, "user0020",
                                         with({"login:live", "uid:37100"}));
        const std::string sid = ldbValue(dnOf("user0020"), "objectSid");
        ldif +=
            orphan.replace(orphan.find(sid), sid.size(), VS("S-1-5-21-1-2-3-%d", 9000 + number));
    }
    withAccounts("join('company', 'user0020', 'user0021', 'user0022')");
    applyLdif(ldif + profileLdif("CN=zz" + users, "user0020", with({"login:live", "uid:37100"})) +
              profileLdif("CN=zzz" + users, "user0022", with({"login:late", "uid:37102"})));
    startAgent("web");
    EXPECT_EQ(findUserByUID(37100).getString("sAMAccountName"), "user0020");
    EXPECT_EQ(findUserByUnixName("live").getString("sAMAccountName"), "user0020");
    EXPECT_EQ(findUserByUnixName("late").getString("sAMAccountName"), "user0022");

    // A second profile in the same zone changes nothing, whichever was read last.
    applyLdif(profileLdif("CN=again" + users, "user0022", with({"login:late", "uid:37103"})));
    const std::string uid = findUserByUnixName("late", refreshOps).getString("_Uid");
    listing(1, DSObjectType_User);
    EXPECT_EQ(profileOf(extended("user0022")), "late " + uid + " 1 /h /s");
}

TEST_F(Zones, KeepAUsersSecondIdentityApart) {
    const std::string dn = "CN=ann2,CN=Users," + sampleZoneDN("web");
    applyLdif(profileLdif(dn, "ann",
                          {"login:ann2", "uid:32010", "altGuid:" + Guid::generate().toString()}));
    startAgent("web");
    const ExtSchemaPtr web = getZoneHierarchy()->getSchema(1);
    EXPECT_EQ(profileOf(web->findByUnixName("ann2", "Person", defaultOps)),
              "ann2 32010 40001 /srv/web/ann /bin/dash");
    EXPECT_EQ(profileOf(find(dnOf("ann"), *getAttributesForCategory("Person"), defaultOps)),
              "ann 30001 40001 /srv/web/ann /bin/dash");
    applyLdif(deletion(dn));
}

TEST_F(Zones, WarnOfMalformedData) {
    const std::string users = ",CN=Users," + sampleZoneDN("classic");
    applyLdif(profileLdif("CN=octal" + users, "user0006",
                          {"uid:040000000000", "gid:1", "home:/h", "shell:/s"}) +
              "dn: CN=nowhere" + users + "\nobjectClass: serviceConnectionPoint\n" +
              "displayName: $ZorvUserVersion2\nkeywords: parentLink:S-1-x\nkeywords: uid:7");
    startAgent();
    const CapturedLog log("WARN");
    EXPECT_THAT(listing(1, DSObjectType_User), UnorderedElementsAre("ann", "bob", "cy", "dee"));
    EXPECT_THAT(log.text(), HasSubstr("its _Uid \"040000000000\" is not a valid id"));
    EXPECT_THAT(log.text(), HasSubstr("Bad attribute keywords value parentLink:S-1-x"));
    applyLdif(deletion("CN=octal" + users) + deletion("CN=nowhere" + users));
}

TEST_F(Zones, AreWrittenWithTheCallersOwnRights) {
    startAgent();
    ADBinding admin({.domain = "corp.test"}, "Administrator", Shredder(getenv("DOMAIN_PASSWORD")));
    ObjectHelper& groups = *helperForCategory("Group");
    const ADObject group = dcBinding()->fetch("CN=Domain Guests,CN=Users,DC=corp,DC=test",
                                              *getAttributesForCategory("Group"), defaultOps);
    group[PN::ZORV_UNIXNAME] = "guests";
    group[PN::ZORV_GID] = 20010;
    EXPECT_THROW(groups.addExtendedObject(group, *dcBinding()), LDAPException);
    groups.addExtendedObject(group, admin);
    group[PN::ZORV_GID] = 20011;
    groups.updateExtendedObject(group, admin);
    EXPECT_THAT(groups.getZORVData(group, admin)["keywords"], testing::Contains("gid:20011"));
    groups.removeExtendedObject(group, admin);
    EXPECT_TRUE(groups.getZORVData(group, admin).isNull());
}
