// The zone without zone data: its ids, names, allow lists and listings.
#include "base/access/shell.h"
#include "base/autozone/auto_schema.h"
#include "base/autozone/domain_prefixes.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/slots.h"
#include "base/dns/test_clock.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/test_log.h"
#include "base/schemas/test_sample_zones.h"
#include "base/trusts/domain_dump.h"
#include "base/users/attribute_lists.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/unix_entries.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::IsSupersetOf;
using testing::Not;
using testing::UnorderedElementsAre;

std::string staffDN(const std::string& name) { return "CN=" + name + ",OU=Staff,DC=corp,DC=test"; }

// "S-1-5-21-a-b-c-rid" gives nine bits of b above the RID.
uint32_t idFromSid(const std::string& dn) {
    const Texts parts = splitChar(ldbValue(dn, "objectSid"), '-');
    return (std::stoul(parts.at(5)) % 512) * 4194304 + std::stoul(parts.at(7));
}

// The first group of the GUID as it is shown, without its highest bit.
uint32_t idFromGuid(const std::string& dn) {
    return std::stoul(ldbValue(dn, "objectGUID").substr(0, 8), nullptr, 16) % 2147483648;
}

// 0 when there is no such Unix user or group.
uint32_t uidOf(const std::string& name) {
    const ADObject user = findUserByUnixName(name);
    return isUnixObject(user) ? getUnixId(user, "_Uid").value() : 0;
}
uint32_t gidOf(const std::string& name) {
    const ADObject group = findGroupByUnixName(name, PrivateGroups::exclude);
    return isUnixObject(group) ? getUnixId(group, "_Gid").value() : 0;
}

Texts admitted() {
    Texts names{"ann", "bob", "cy", "dee", "eve"};
    std::erase_if(names, [](const std::string& name) { return uidOf(name) == 0; });
    return names;
}

ADObject madeUpUser(const std::string& name, const std::string& sid, const char* domain = "corp") {
    const ADObject user(VS("CN=x,DC=%s,DC=test", domain));
    user.setGuid(Guid::generate());
    user.setSID(sid);
    user["_objectCategory"] = "Person";
    user["sAMAccountName"] = name;
    user["primaryGroupID"] = 513;
    return user;
}

class AutoZone : public SampleAgentTest {
protected:
    // The first look-ups are by id, so that the cache cannot answer them.
    void expectIds(uint32_t (*idOf)(const std::string& dn)) {
        const uint32_t uid = idOf(staffDN("bob")), gid = idOf(staffDN("developers"));
        const uint32_t primary = idOf("CN=Domain Users,CN=Users,DC=corp,DC=test");
        configure("auto.schema.private.group: false\nauto.schema.homedir: /h/%{pgroup}/%{user}");
        startAgent("auto");
        for (int run = 0; run < 2; ++run) {
            EXPECT_EQ(passwdEntry(findUserByUID(uid)),
                      VS("bob:x:%u:%u:Bob Baker:/h/domain_users/bob:/bin/bash", uid, primary));
            EXPECT_EQ(groupEntry(findGroupByGID(gid, PrivateGroups::include)),
                      VS("developers:x:%u:bob,cy", gid));
            EXPECT_EQ(passwdEntry(findUserByUID(uid ^ 0x01000000)), "");
            EXPECT_EQ(passwdEntry(findUserByUID(gid)), "");
            EXPECT_EQ(uidOf("user0001"), 0u) << "is disabled";
            restartAgent();
            if (run == 0) dcCache().flush(ZorvCache::Force::yes);
        }
    }

    ShiftedClock m_clock;
};

TEST_F(AutoZone, MakesIdsFromSids) { expectIds(idFromSid); }

TEST_F(AutoZone, MakesIdsFromGuids) {
    configure("auto.schema.apple_scheme: true");
    expectIds(idFromGuid);
}

TEST_F(AutoZone, CountsIdsAndGivesNoneTwice) {
    configure("auto.schema.rids: false\nauto.schema.first.gid: 0x4E20");
    startAgent("auto");
    EXPECT_EQ(uidOf("bob"), 10000u);
    EXPECT_EQ(uidOf("ann"), 10001u);
    const uint32_t staff = gidOf("staff");
    EXPECT_EQ(staff, 20000u);
    EXPECT_EQ(uidOf("guest"), 0u) << "is disabled";

    withAccounts("change('ann', 'description', 'new'); change('staff', 'description', 'new')");
    m_clock.advance(2h);
    restartAgent();
    EXPECT_EQ(uidOf("eve"), 10002u);
    EXPECT_EQ(gidOf("admins"), 20001u);
    EXPECT_EQ(uidOf("ann"), 10001u);
    EXPECT_EQ(gidOf("staff"), staff);
    EXPECT_EQ(passwdEntry(findUserByUID(10000)), "bob:x:10000:10000:Bob Baker:/home/bob:/bin/bash");
}

TEST_F(AutoZone, CountsNoPrivateGidThatIsAGroups) {
    configure("auto.schema.rids: false");
    startAgent("auto");
    EXPECT_EQ(uidOf("eve"), 10000u);
    EXPECT_EQ(gidOf("staff"), 10001u);
    restartAgent();
    const uint32_t dee = uidOf("dee");
    EXPECT_EQ(groupEntry(findGroupByGID(dee, PrivateGroups::include)), VS("dee:x:%u:dee", dee));
    EXPECT_GT(gidOf("admins"), dee);
}

TEST_F(AutoZone, GivesNoNameThatIsAnotherDomains) {
    configure("auto.schema.rids: false");
    startAgent("auto");
    ntlmDomainMap().addMap("twin.test", "TWIN", NtlmNameSource::trustedForest);
    const auto nameOf = [](const ADObject& user) {
        return AutoSchema().makeExtendedObject(user, {}).getString("_UnixName");
    };
    EXPECT_EQ(nameOf(madeUpUser("Ann", "S-1-5-21-11-3-31-1105", "twin")), "twin+ann");

    const ADObject first = madeUpUser("zoe", "S-1-5-21-12-4-32-1105", "third");
    EXPECT_EQ(nameOf(first), "zoe");
    dcCache().store(first);
    EXPECT_EQ(nameOf(madeUpUser("zoe", "S-1-5-21-11-3-31-1106", "twin")), "twin+zoe");
    EXPECT_EQ(nameOf(first), "zoe");
}

TEST_F(AutoZone, GivesNoIdThatIsAnotherAccounts) {
    startAgent("auto");
    updateJoinedDomain([](JoinedDomain& joined) { joined.domainSid = SID("S-1-5-21-10-1027-30"); });
    setDomainList(DomainList({{.name = "TWIN.TEST", .sid = SID("S-1-5-21-11-3-31")},
                              {.name = "ZERO.TEST", .sid = SID("S-1-5-21-12-512-32")},
                              {.name = "CORP.TEST", .sid = SID("S-1-5-21-10-1027-30")}}));
    const auto uidFor = [](const char* sid, const char* domain) {
        return AutoSchema().makeExtendedObject(madeUpUser("x", sid, domain), {}).getString("_Uid");
    };
    EXPECT_EQ(uidFor("S-1-5-21-10-1027-30-1105", "corp"), "12584017");
    EXPECT_EQ(uidFor("S-1-5-21-10-1027-30-4194304", "corp"), "");
    EXPECT_EQ(uidFor("S-1-5-21-11-3-31-1105", "twin"), "");
    EXPECT_EQ(uidFor("S-1-5-21-12-512-32-0", "zero"), "");

    configure("auto.schema.domain.prefix.corp.test: 7");
    EXPECT_EQ(uidFor("S-1-5-21-10-1027-30-1105", "corp"), "29361233");
    EXPECT_EQ(uidFor("S-1-5-21-11-3-31-1105", "twin"), "12584017");
    EXPECT_EQ(autozone::unixIdToSid(12584017), SID("S-1-5-21-11-3-31-1105"));
    EXPECT_THAT(getDomainListText(""), testing::ContainsRegex("PREFIX ID += 7\n"));

    configure("auto.schema.apple_scheme: true");
    const ADObject twin = madeUpUser("twin", "S-1-5-21-10-1027-30-9999");
    twin.setGuid(Guid(findUserByUnixName("ann").guid().toString().replace(8, 24, 24, '0')));
    EXPECT_FALSE(AutoSchema().makeExtendedObject(twin, {}).attributeExists("_Uid"));
}

TEST_F(AutoZone, MakesNamesAndProfilesAsConfigured) {
    startAgent("auto");
    const struct {
        std::string settings, attribute, value;
    } cases[] = {
        {"shell: /bin/zsh", "_LoginShell", "/bin/zsh"},
        {"", "_UnixName", "j.doe_smith"},
        {"name.lower: no\nsubstitute.chars: --", "_UnixName", "J.Doe--Smith"},
        {"substitute.chars:", "_UnixName", "j.doesmith"},
        {"substitute.chars: a/b", "_UnixName", "j.doe_smith"},
        {"unix.name.disallow.chars: ._", "_UnixName", "jdoe smith"},
        {"name.format: ntlm", "_UnixName", "corp+j.doe_smith"},
        {"name.format: upn", "_UnixName", "j.doe_smith_corp.test"},
        {"max.unix.name.length: 5", "_HomeDirectory", "/home/j.doe"},
        {"private.group: no\nprimary.gid: 1500", "_Gid", "1500"},
        {"private.group: no\nprimary.gid: 15x0", "_Gid", "65534"},
        {"private.group: no\nrids: no", "_Gid", "513"},
        {"private.group: no\nrids: no\nhomedir: /%{pgroup}/a", "_HomeDirectory", ""},
    };
    const std::string sid = joinedDomain()->domainSid.toMSString() + "-99999";
    for (const auto& [settings, attribute, value] : cases) {
        Props().reload();
        for (const std::string& line : tokenize(settings, "\n"))
            Props().loadText("auto.schema." + line);
        EXPECT_EQ(AutoSchema()
                      .makeExtendedObject(madeUpUser("J.Doe Smith", sid), {})
                      .getString(attribute),
                  value)
            << settings;
    }

    configure("auto.schema.name.format: NTLM\nauto.schema.search.map.unixname.to.cn: false");
    const auto filterFor = [](const std::string& name) {
        return AutoSchema()
            .transformSchemaSearchFilter("_UnixName",
                                         "(&(objectClass=user)(_UnixName=" + name + "))")
            .filter;
    };
    EXPECT_EQ(filterFor("corp+ann"), "(&(objectClass=user)(sAMAccountName=ann))");
    EXPECT_EQ(filterFor("other+ann"), "(&(objectClass=user)(sAMAccountName=other+ann))");
    EXPECT_NE(uidOf("corp+ann"), 0u);
    EXPECT_FALSE(AutoSchema().transformSchemaSearchFilter("", "(objectClass=ipHost)").transformed);
}

TEST_F(AutoZone, ShutsOutAGroupThatIsTakenOffTheAllowList) {
    withAccounts("group('mailing', 2, 'eve')");
    configure("auto.schema.allow.groups: developers, corp.test/Staff/admins, mailing, later");
    startAgent("auto");
    EXPECT_THAT(admitted(), UnorderedElementsAre("ann", "bob", "cy"));
    EXPECT_THAT(checkedListing(DSObjectType_User), UnorderedElementsAre("ann", "bob", "cy"));
    EXPECT_THAT(groupEntryByName("developers"), testing::EndsWith(":bob,cy"));
    const uint32_t bob = uidOf("bob");

    withAccounts("group('later', GLOBAL, 'dee')");
    configure("auto.schema.allow.groups: admins, later");
    restartAgent();
    EXPECT_EQ(passwdEntry(findUserByUID(bob)), "");
    EXPECT_THAT(admitted(), UnorderedElementsAre("ann", "dee"));
    EXPECT_THAT(checkedListing(DSObjectType_User), UnorderedElementsAre("ann", "dee"));

    withAccounts("leave('later', 'dee'); join('later', 'developers')");
    m_clock.advance(2h);
    EXPECT_THAT(admitted(), UnorderedElementsAre("ann", "bob", "cy"));
}

TEST_F(AutoZone, ListsTheMembersByPrimaryGroupThatItAdmits) {
    withAccounts("group('everybody', GLOBAL, 'Domain Users')");
    const struct {
        std::string settings;
        bool admitsAll;
    } cases[] = {
        {"auto.schema.allow.groups: Domain\\ Users", true},
        {"auto.schema.allow.groups: everybody", false},
        {"quorad.get.primarygroup.membership: true", true},
        {"auto.schema.allow.groups: Domain\\ Users", true},
    };
    for (const auto& [settings, admitsAll] : cases) {
        configure(settings);
        startAgent("auto");
        dcCache().flush(ZorvCache::Force::yes);
        const Texts all{"administrator", "ann", "bob", "cy", "dee", "eve"};
        EXPECT_THAT(checkedListing(DSObjectType_User),
                    testing::UnorderedElementsAreArray(admitsAll ? all : Texts()))
            << settings;
        dcCache().flush(ZorvCache::Force::yes);
        EXPECT_EQ(admitted().size(), admitsAll ? 5u : 0u) << settings;
        stopAgent();
    }
}

TEST_F(AutoZone, WarnsWhenTwoAccountsGetOneName) {
    startAgent("auto");
    const std::string sid = joinedDomain()->domainSid.toMSString();
    const ADObject first = madeUpUser("zoe smith", sid + "-99998");
    AutoSchema().makeExtendedObject(first, {});
    dcCache().store(first);
    const CapturedLog log("WARN");
    AutoSchema().makeExtendedObject(first, {});
    EXPECT_THAT(log.text(), Not(testing::HasSubstr("zoe_smith")));
    AutoSchema().makeExtendedObject(madeUpUser("Zoe_Smith", sid + "-99999"), {});
    EXPECT_THAT(log.text(), testing::HasSubstr("zoe_smith"));
}

TEST_F(AutoZone, ShutsOutAGroupWhoseNameGoesToAnother) {
    withAccounts("group('pilots', GLOBAL, 'dee')");
    configure("auto.schema.allow.groups: pilots");
    startAgent("auto");
    EXPECT_THAT(admitted(), UnorderedElementsAre("dee"));

    withAccounts(R"(
change('pilots', 'sAMAccountName', 'retired')
sam.rename(dn('pilots'), 'CN=retired,OU=Staff,DC=corp,DC=test')
group('pilots', GLOBAL, 'eve'))");
    m_clock.advance(2h);
    EXPECT_THAT(admitted(), UnorderedElementsAre("eve"));
}

TEST_F(AutoZone, AdmitsTheUsersAndGroupsThatAreNamed) {
    configure(
        "auto.schema.allow.users: ANN, cy.cooper@corp.test, corp.test/Staff/dee, other+eve\n"
        "auto.schema.groups: corp+staff");
    startAgent("auto");
    EXPECT_THAT(admitted(), UnorderedElementsAre("ann", "cy", "dee"));
    EXPECT_THAT(groupEntryByName("staff"), testing::EndsWith(":ann,cy"));
    EXPECT_EQ(gidOf("developers"), 0u);
    EXPECT_THAT(checkedListing(DSObjectType_Group), UnorderedElementsAre("staff"));

    configure("auto.schema.allow.users: file:/etc/velmorix/lost");
    EXPECT_THROW(findUserByUnixName("administrator"), ConfFileException);
}

TEST_F(AutoZone, KnowsAUserWhoIsMadeAnewUnderAListedName) {
    configure("auto.schema.allow.users: ann, eve\nauto.schema.search.return.max: 0");
    startAgent("auto");
    EXPECT_THAT(checkedListing(DSObjectType_User), UnorderedElementsAre("ann", "eve"));
    withAccounts("sam.delete(dn('eve')); user('eve')");
    m_clock.advance(2h);
    EXPECT_THAT(admitted(), UnorderedElementsAre("ann", "eve"));
}

TEST_F(AutoZone, KeepsAPasswordHashThatIsStoredWhileAUserIsCompleted) {
    withAccounts("user('ida'); group('flyers', GLOBAL)");
    configure("auto.schema.allow.groups: flyers");
    startAgent("auto");
    // The cached user has no Unix identity when the group's new members are read.
    EXPECT_EQ(uidOf("dee"), 0u);
    m_clock.advance(40min);
    const Guid key = find(SID(sidOfAccount("ida")), *getUserAttributes(), defaultOps).guid();
    withAccounts("join('flyers', 'ida')");
    m_clock.advance(30min);
    setShellSlot().fill([&](const ADObject& user, CacheOps ops) {
        const ADObject cached = dcCache().fetch(key);
        EXPECT_FALSE(cached.hasValue("_UnixName"));
        cached["_passwordHash"] = "hash";
        dcCache().storeUpdateAttrs(cached, {"_passwordHash"}, ZorvCache::Indexes::keep);
        setShell(user, ops);
    });
    EXPECT_EQ(passwdEntry(findUserByUID(idFromSid(staffDN("ida")))).substr(0, 6), "ida:x:");
    setShellSlot().fill(setShell);
    EXPECT_TRUE(dcCache().fetch(key).hasValue("_UnixName"));
    EXPECT_EQ(dcCache().fetch(key).getString("_passwordHash"), "hash");
    withAccounts("sam.delete(dn('ida')); sam.delete(dn('flyers'))");
}

TEST_F(AutoZone, TakesAFormerPrimaryGroupsIdAway) {
    configure("auto.schema.private.group: false");
    startAgent("auto");
    const auto gidOfAnn = [] { return getUnixId(findUserByUnixName("ann"), "_Gid").value(); };
    EXPECT_NE(gidOfAnn(), gidOf("admins"));
    withAccounts("change('ann', 'primaryGroupID', sid('admins').split('-')[-1])");
    m_clock.advance(2h);
    EXPECT_EQ(gidOfAnn(), gidOf("admins"));
}

TEST_F(AutoZone, ListsWhatItLooksUp) {
    startAgent("auto");
    const auto expectListings = [](CacheOps ops) {
        EXPECT_THAT(checkedListing(DSObjectType_User, ops),
                    UnorderedElementsAre("administrator", "ann", "bob", "cy", "dee", "eve"));
        const Texts groups = checkedListing(DSObjectType_Group, ops);
        EXPECT_THAT(groups, IsSupersetOf({"staff", "admins", "domain_users"}));
        EXPECT_THAT(groups, Not(Contains("administrators")));
        EXPECT_EQ(std::set(groups.begin(), groups.end()).size(), groups.size());
    };
    expectListings(CacheOps::store);
    expectListings(defaultOps);
    EXPECT_THAT(checkedListing(DSObjectType_Netgroup), testing::IsEmpty());
    goOffline();
    expectListings(defaultOps);
    goOnline();
    m_clock.advance(2h);
    expectListings(defaultOps);

    configure("auto.schema.search.return.max: 2");
    EXPECT_EQ(checkedListing(DSObjectType_User, CacheOps::none).size(), 2u);
    configure("auto.schema.iterate.cache: true");
    expectListings(CacheOps::none);
    EXPECT_THAT(checkedListing(DSObjectType_Netgroup), testing::IsEmpty());
}

}  // namespace
}  // namespace zorv
