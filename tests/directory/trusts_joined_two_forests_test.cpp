#include <future>

#include "base/agent/agent.h"
#include "base/binding/test_relay.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_name_server.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/files.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "tests/agent_console/stand_in_daemon.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/search_hook.h"
#include "tests/directory/zone_editing.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Trusts : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        inDirectory(R"(sam.modify_ldif("""dn: CN=Partitions,CN=Configuration,DC=corp,DC=test
changetype: modify
add: uPNSuffixes
uPNSuffixes: Near.org
""")
import ldb
from samba.dcerpc import drsblobs
from samba.ndr import ndr_pack, ndr_unpack
dn, name = "CN=other.test,CN=System,DC=corp,DC=test", "msDS-TrustForestTrustInfo"
info = ndr_unpack(drsblobs.ForestTrustInfo, sam.search(dn, ldb.SCOPE_BASE)[0][name][0])
suffix, added = drsblobs.ForestTrustString(), drsblobs.ForestTrustInfoRecordArmor()
suffix.string = "far.org"
added.record.data = suffix
records = info.records + [added]
info.count, info.records = len(records), records
sam.modify(ldb.Message.from_dict(sam, {"dn": dn, name: ndr_pack(info)}, ldb.FLAG_MOD_REPLACE)))");
    }

    static std::string sambaTool(const std::string& arguments) {
        return outputOf("$ON_DC1 samba-tool domain trust " + arguments +
                        " -s /mnt/etc/smb.conf --local-dc-username=Administrator"
                        " --local-dc-password=$DOMAIN_PASSWORD 2>&1");
    }

    static std::vector<std::string> domainNames() {
        std::vector<std::string> names;
        const DomainListPtr domains = getDomainList();
        for (const DomainInfo& entry : *domains) names.push_back(entry.name);
        return names;
    }

    static void expectBothForests(TrustDirection direction) {
        static const std::string shown = sambaTool("namespaces other.test");
        EXPECT_THAT(shown, HasSubstr("DNS[*.far.org]"));
        ASSERT_THAT(domainNames(), ElementsAre("CORP.TEST", "OTHER.TEST"));
        const DomainListPtr domains = getDomainList();
        for (const DomainInfo& entry : *domains) {
            EXPECT_THAT(shown,
                        HasSubstr("Netbios[" + entry.ntlmName + "] DNS[" + lower(entry.name) +
                                  "] SID[" + entry.sid.toMSString() + "]"));
            EXPECT_EQ(ntlmDomainMap().getADDomain(entry.ntlmName), entry.name);
            EXPECT_EQ(entry.foreign, entry.name == "OTHER.TEST");
        }
        EXPECT_EQ(domains->find("other.test")->trustDirection, direction);
        EXPECT_EQ(isOutBoundTrust("other.test", false), direction == TrustDirection::outbound);
        EXPECT_EQ(*getAltUpnMap(),
                  (AltUpnMap{{"corp.test", {"near.org"}}, {"other.test", {"far.org"}}}));
    }

    void expectThemEverywhere(TrustDirection direction) {
        startAgent();
        expectBothForests(direction);
        updateKrb5ConfWithDomains();
        const std::string krb5Conf = readFile("/etc/krb5.conf");
        EXPECT_THAT(krb5Conf, HasSubstr("kdc = dc3.other.test"));
        EXPECT_THAT(krb5Conf, HasSubstr("far.org = OTHER.TEST"));
        EXPECT_THAT(krb5Conf, HasSubstr("near.org = CORP.TEST"));

        // The list from the cache has no suffixes of its own.
        restartAgent();
        updateAltUPNSuffixList();
        expectBothForests(direction);

        goOffline();
        restartAgent();
        expectBothForests(direction);
        EXPECT_THROW(updateDomainInfoMap(), TryAgainException);
    }
};

TEST_F(Trusts, BothWaysAreKnownAlsoWithoutControllers) {
    expectThemEverywhere(TrustDirection::twoWay);
}

TEST_F(Trusts, OneWayAreKnownAlsoWithoutControllers) {
    makeTrustOneWay();
    expectThemEverywhere(TrustDirection::outbound);
}

TEST_F(Trusts, FollowTheConfiguration) {
    startAgent();
    const auto refreshedWith = [](const std::string& line) {
        configure(line);
        EXPECT_TRUE(updateDomainInfoMap()) << line;
        return domainNames();
    };
    EXPECT_EQ(refreshedWith("quorad.one-way.x-forest.trust.force: Other.test").size(), 2u);
    EXPECT_TRUE(isOutBoundTrust("other.test", false));
    for (const std::string key : {"skip.unused.outbound.trusts", "ldap.trust.local.domain.only"}) {
        EXPECT_THAT(refreshedWith("quorad." + key + ": true"), ElementsAre("CORP.TEST"));
        EXPECT_EQ(refreshedWith("quorad." + key + ": false").size(), 2u);
    }
    EXPECT_THAT(refreshedWith("quorad.ldap.trust.enabled: false"), ElementsAre("CORP.TEST"));
    EXPECT_THAT(refreshedWith("quorad.ldap.trust.enabled: true\nquorad.excluded.domains: other.*"),
                ElementsAre("CORP.TEST"));
    EXPECT_EQ(isAltUpnSuffix("far.org"), 0);
}

TEST_F(Trusts, AreReadAgainWhenTheGlobalCatalogLacksTheirAttributes) {
    searchHook.fill([](std::string_view filter, Texts& names) {
        if (containsNoCase(filter, "trustedDomain")) std::erase(names, "trustAttributes");
    });
    startAgent();
    searchHook.fill({});
    EXPECT_THAT(domainNames(), ElementsAre("CORP.TEST", "OTHER.TEST"));
}

TEST_F(Trusts, LeadToTheUsersOfAPreferredSuffix) {
    addForeignUser("pat");
    outputOf(std::string("$ON_DC3 ldbmodify") + SAMPLE_DATABASE +
             "<<'END'\ndn: CN=pat,CN=Users,DC=other,DC=test\nchangetype: modify\n"
             "replace: userPrincipalName\nuserPrincipalName: patricia@far.org\nEND");
    startAgent();
    EXPECT_FALSE(isUsable(findPrincipal("patricia", UnixOnly::no, defaultOps)));
    configure("quorad.preferred.login.domains: far.org");
    EXPECT_TRUE(isUsable(findPrincipal("patricia", UnixOnly::no, defaultOps)));
}

TEST_F(Trusts, CannotTakeNamesThatOurForestOrTheAdministratorMaps) {
    writeFile("/etc/velmorix/domain_realm", "CORP.TEST=mapped.org\n");
    startAgent();
    setAltUpnSuffixes("other.test", {"far.org", "near.org", "mapped.org", "host1.corp.test"});
    updateKrb5ConfWithDomains();
    EXPECT_EQ(outputOf("grep -o '[a-z0-9.]* = OTHER.TEST' /etc/krb5.conf | grep -v other.test"),
              "far.org = OTHER.TEST\n");
}

TEST_F(Trusts, ThatAreOutboundLeadToTheDomainsOfZonedUsers) {
    editZones(R"(for number, domain in enumerate(["other.test", "eu.other.test", "nowhere.test"]):
    user_profile("far%d" % number, None, 9000 + number, parentLink="S-1-5-21-1-2-3-%d" % number,
                 foreign=True, upn="far@" + domain))");
    configure("dns.dc.eu.other.test: dc3.other.test\nquorad.skip.unused.outbound.trusts: true");
    makeTrustOneWay();
    startAgent();
    const DomainListPtr domains = getDomainList();
    ASSERT_THAT(domainNames(), ElementsAre("CORP.TEST", "EU.OTHER.TEST", "OTHER.TEST"));
    EXPECT_EQ(domains->find("other.test")->ntlmName, "OTHER") << "it has a TDO";
    EXPECT_EQ(domains->find("eu.other.test")->dn, "CN=outboundTrust,DC=EU,DC=OTHER,DC=TEST");
    EXPECT_TRUE(isOutBoundTrust("eu.other.test", false));
    EXPECT_EQ(isForeignDomain("eu.other.test"), Foreign::yes);

    restartAgent();
    EXPECT_EQ(*getDomainList()->find("eu.other.test"), *domains->find("eu.other.test"));
    // While the other forest's DNS server starts, each refresh would fail for this one.
    editZones("sam.delete(profile_dn('User', 'far2'))");
}

TEST_F(Trusts, ThatCannotBeReachedStayInTheList) {
    configure("pam.ntlm.auth.domains: mit.test\ndns.dc.eu.other.test: dc1.corp.test");
    editZones("user_profile('eu', None, 9100, foreign=True, upn='eu@eu.other.test')");
    startAgent();
    // A domain that only the other forest tells of.
    std::vector<DomainInfo> entries = getDomainList()->entries();
    entries.push_back({.dn = "DC=eu,DC=other,DC=test", .name = "EU.OTHER.TEST", .foreign = true});
    setDomainList(DomainList(entries));
    stopController("DC3");
    EXPECT_THROW(updateDomainInfoMap(), TryAgainException);
    EXPECT_EQ(domainNames().size(), 3u);

    const std::string realm = "CN=mit.test,CN=System,DC=corp,DC=test";
    inDirectory("sam.add({'dn': '" + realm +
                "', 'objectClass': 'trustedDomain', 'trustType': '3', 'trustDirection': '2', "
                "'trustAttributes': '0'}, ['relax:0'])");
    flushAllCaches();
    EXPECT_FALSE(updateDomainInfoMap());
    EXPECT_THAT(domainNames(), ElementsAre("CORP.TEST", "MIT.TEST", "OTHER.TEST", "EU.OTHER.TEST"));
    EXPECT_TRUE(hasPlaceholderSid("mit.test"));
    // The outbound trust has the domains of zoned users looked for, which are known better already.
    for (const DomainInfo& entry : entries)
        EXPECT_EQ(getDomainList()->find(entry.name)->dn, entry.dn);
    EXPECT_EQ(isAltUpnSuffix("far.org"), ALTUPN_TRUSTED_FOREST);

    inDirectory("sam.delete('" + realm + "')");
    flushAllCaches();
    EXPECT_FALSE(updateDomainInfoMap());
    EXPECT_THAT(domainNames(), ElementsAre("CORP.TEST", "OTHER.TEST", "EU.OTHER.TEST"))
        << "our own domain has answered that the realm's trust is gone";
    goOnline();
    flushAllCaches();
    EXPECT_TRUE(updateDomainInfoMap());
    expectBothForests(TrustDirection::twoWay);
}

TEST_F(Trusts, AreNoLongerAskedWhenTheAgentShutsDown) {
    startAgent();
    // The other forest's global catalog accepts the connection and then says nothing.
    const PacketFilter silence("tcp sport 3268 ip saddr 10.77.4.1 tcp flags & psh != 0 drop");
    Relay controller("10.77.4.1");
    auto refresh = std::async(std::launch::async, updateDomainInfoMap);
    outputOf("until ss -Htn state established dst 10.77.4.1:3268 | grep -q .; do sleep 0.02; done");
    ADAgent::getAgent(false)->shutdown();
    EXPECT_THAT([&] { refresh.get(); },
                testing::ThrowsMessage<TryAgainException>(HasSubstr("shutting down")));
    EXPECT_EQ(controller.takeTraffic(), "") << "the refresh has gone on to the next server";
    expectBothForests(TrustDirection::twoWay);
}

// Users of a domain that is closed, by the configuration or since its trust is gone. This test
// deletes the trust, so it is the last one.
class UsersOfClosedDomains : public Trusts {
protected:
    static void SetUpTestSuite() {
        olga = addForeignUser("olga");
        editZones("user_profile('olga', None, 9200, parentLink='" + olga +
                  "', foreign=True, upn='olga@other.test')");
    }

    // The agent's threads read the clock.
    ~UsersOfClosedDomains() override { stopAgent(); }

    // A look-up that meets the name of an excluded domain throws.
    static bool isOlgaKnown() {
        const auto isKnown = [](const auto& find) {
            try {
                return isUsable(find());
            } catch (const BaseException& error) {
                EXPECT_TRUE(isBlockedName(error)) << error.what();
                return false;
            }
        };
        return isKnown([] { return findUserByUnixName("olga"); }) ||
               isKnown([] { return findUserByUID(9200); }) ||
               isKnown([] { return find(SID(olga), *getUserAttributes(), defaultOps); });
    }

    void expectGone(const char* state) {
        EXPECT_FALSE(isOlgaKnown()) << state;
        EXPECT_TRUE(isUsable(findUserByUnixName("ann"))) << state;
        restartAgent();
        EXPECT_FALSE(isOlgaKnown()) << state << ", after a restart";
        goOffline();
        restartAgent();
        EXPECT_FALSE(isUsable(dcCache().fetch(ADObjectHelper::instance().indexOfSid(SID(olga)))))
            << state << ", offline";
        EXPECT_TRUE(isUsable(findUserByUnixName("ann"))) << state << ", offline";
    }

    static inline std::string olga;
    ShiftedClock m_clock;
};

TEST_F(UsersOfClosedDomains, AreNotServedAfterItsExclusion) {
    startAgent();
    ASSERT_TRUE(isOlgaKnown());
    configure("quorad.excluded.domains: other.test");
    StandInDaemon::reload();
    expectGone("excluded");
}

TEST_F(UsersOfClosedDomains, AreNotServedAfterItsTrustWasDeleted) {
    startAgent();
    ASSERT_TRUE(isOlgaKnown());
    stopController("DC3");
    restartAgent();
    EXPECT_TRUE(isOlgaKnown()) << "her domain is only down";
    inDirectory("sam.delete('CN=other.test,CN=System,DC=corp,DC=test')");
    m_clock.advance(std::chrono::hours(2));
    EXPECT_TRUE(updateDomainInfoMap());
    expectGone("trust deleted");
}

TEST_F(UsersOfClosedDomains, AreServedAgainWhenAOneWayTrustIsMadeAnew) {
    const auto makeTrust = [](int attributes) {
        inDirectory(VS(R"(sam.add({
    'dn': 'CN=other.test,CN=System,DC=corp,DC=test', 'objectClass': 'trustedDomain',
    'trustPartner': 'other.test', 'flatName': 'OTHER', 'trustAttributes': '%d', 'trustType': '2',
    'trustDirection': '2', 'securityIdentifier':
    b'\1\4\0\0\0\0\0\5\x15\0\0\0\1\0\0\0\2\0\0\0\7\0\0\0'}, ['relax:0']))",
                       attributes));
    };
    const auto deleteTrust = [] {
        inDirectory("sam.delete('CN=other.test,CN=System,DC=corp,DC=test')");
    };
    const auto refreshedNames = [] {
        flushAllCaches();
        EXPECT_TRUE(updateDomainInfoMap());
        return domainNames();
    };
    editZones("user_profile('eulalia', None, 9300, foreign=True, upn='eulalia@eu.other.test')");
    configure("dns.dc.eu.other.test: dc3.other.test");
    makeTrust(TRUST_FOREST_TRANSITIVE);
    startAgent();
    goOnline();
    const std::vector<std::string> names = refreshedNames();
    EXPECT_THAT(names, ElementsAre("CORP.TEST", "OTHER.TEST", "EU.OTHER.TEST"));
    deleteTrust();
    EXPECT_THAT(refreshedNames(), ElementsAre("CORP.TEST"));
    makeTrust(0);
    EXPECT_THAT(refreshedNames(), ElementsAre("CORP.TEST", "OTHER.TEST"))
        << "a trust to one domain leads to no other";
    deleteTrust();
    makeTrust(TRUST_FOREST_TRANSITIVE);
    EXPECT_EQ(refreshedNames(), names) << "its forest's other domains come back with it";
}

}  // namespace
}  // namespace zorv
