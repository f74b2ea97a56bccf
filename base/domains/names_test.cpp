/*
 * Tests how names are classified, split, refused and mapped to domains, against a small world that
 * the fixture builds in process-wide state: a joined domain, a list of other domains, alternate
 * UPN suffixes and NetBIOS names. GoogleTest constructs the fixture anew for each test, so a test
 * may replace a list or mark the agent as not started, and the next one begins with the same lists
 * again. Within a test the order of steps matters, since `configure` and the setters change what
 * later calls read. The tests overwrite a file in /etc, so they need an environment where that is
 * acceptable.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "base/domains/ad_names.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"

namespace zorv {
namespace {

using enum NameType;
using enum NtlmNameSource;
using testing::ElementsAre;
using Forms = std::vector<ADNameForm>;

class Names : public testing::Test {
protected:
    Names() {
        // Sends DNS queries to a loopback address, so that lookups of unknown suffixes don't
        // depend on the network.
        std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.99\n";
        saveSetting("domain", "corp.test", SettingAccess::open);
        configure("");
        setJoinedDomain(JoinedDomain{.domain = "CORP.TEST", .forest = "CORP.TEST"});
        // Before the start even nowhere.test counts as a known domain, so the cases with unknown
        // domains need this.
        setStarted(true);
        const auto outbound = TrustDirection::outbound;
        // The four entries differ in what the tests ask about: OTHER.TEST is trusted both ways,
        // ONEWAY.TEST only outbound, and the placeholder SID makes MIT.TEST an MIT realm.
        setDomainList(DomainList(
            {{.name = "CORP.TEST"},
             {.name = "OTHER.TEST", .trustDirection = TrustDirection::twoWay, .foreign = true},
             {.name = "ONEWAY.TEST", .trustDirection = outbound, .foreign = true},
             {.name = "MIT.TEST", .sid = placeholderSid(), .trustDirection = outbound}}));
        // shared.org belongs to several domains, far.org only to the trusted one, and other.test
        // is listed as a suffix although it is a real domain.
        setAltUpnMap({{"a.test", {"shared.org", "other.test"}},
                      {"corp.test", {"shared.org"}},
                      {"other.test", {"shared.org", "far.org"}}});
        ntlmDomainMap().clear();
        ntlmDomainMap().addMap("corp.test", "corp", ownForest);
        ntlmDomainMap().addMap("other.test", "other", trustedForest);
    }

    static void configure(const std::string& lines) {
        // Drops the settings of the previous case first, so that an exclusion made there can't
        // decide the next one.
        for (const auto& [key, value] : Props().getMap("quorad")) Props().deleteProperty(key);
        Props().loadText(lines);
    }
};

TEST_F(Names, HaveTheirFormsInOrder) {
    // A GUID of 32 digits is recognised, whereas the two digits of "<GUID=aa>" below leave an
    // ordinary account name.
    const std::string guidName = "<GUID=" + std::string(32, 'a') + ">";
    const struct {
        std::string name;
        Forms forms;
    } cases[] = {
        {"ann", {{sam, "ann", "CORP.TEST"}}},
        {"ann@", {{sam, "ann@", "CORP.TEST"}}},
        {"@corp.test", {{sam, "@corp.test", "CORP.TEST"}}},
        {"ann@nowhere.test", {{sam, "ann@nowhere.test", "CORP.TEST"}}},
        {"Other\\bob", {{ntlm, "bob", "OTHER.TEST"}}},
        {"other.test+bob+x", {{ntlm, "bob+x", "other.test"}}},
        {"NOWHERE\\bob", {{sam, "NOWHERE\\bob", "CORP.TEST"}}},
        {"a@b@other.test", {{samDom, "a@b", "other.test"}, {upn, "a@b@other.test", "other.test"}}},
        {"ann@MIT.TEST", {{mit, "ann@MIT.TEST", "CORP.TEST"}}},
        {"ann@MIL", {{altUpn, "ann@MIL", "corp.test"}}},
        {"ann@Shared.org",
         {{altUpn, "ann@Shared.org", "corp.test"},
          {altUpn, "ann@Shared.org", "a.test"},
          {altUpn, "ann@Shared.org", "other.test"}}},
        {"host/web.x.test@OTHER.TEST", {{spn, "host/web.x.test", "OTHER.TEST"}}},
        {"cifs/web.corp.test", {{spn, "cifs/web.corp.test", "corp.test"}}},
        {"HTTP/web.corp.test",
         {{spn, "HTTP/web.corp.test", "corp.test"}, {sam, "HTTP/web.corp.test", "CORP.TEST"}}},
        {"oneway.test/Users/Ann",
         {{shortSpn, "oneway.test/Users/Ann", "CORP.TEST"},
          {canonical, "oneway.test/Users/Ann", "oneway.test"},
          {sam, "oneway.test/Users/Ann", "CORP.TEST"}}},
        {"CN=Ann,dc=other,DC=test", {{fqdn, "CN=Ann,dc=other,DC=test", "OTHER.TEST"}}},
        {"CN=Ann,DC=x", {{fqdn, "CN=Ann,DC=x", "X"}, {sam, "CN=Ann,DC=x", "CORP.TEST"}}},
        {guidName, {{guid, guidName, ""}}},
        {"<GUID=aa>", {{sam, "<GUID=aa>", "CORP.TEST"}}},
        {" <sid=01>", {{sid, " <sid=01>", ""}}},
    };
    for (const auto& c : cases) {
        const ADNames names(c.name);
        EXPECT_TRUE(names.forms() == c.forms) << names.toString();
        EXPECT_EQ(names.isBlocked(), std::nullopt) << c.name;
    }
    configure("quorad.krb5.principal: UPN\n");
    EXPECT_EQ(ADNames("ann@corp.test").forms().front().type, upn);
}

// An exclusion list that can't be read must not count as empty, because an empty one refuses
// nothing. The test relies on /etc/lost.list not existing.
TEST_F(Names, AreNotLetThroughWhileAListOfRefusalsIsLost) {
    configure("quorad.excluded.upn.suffixes: file:/etc/lost.list");
    EXPECT_THROW(ADNames("a@far.org"), ConfFileException);
    configure("quorad.included.ntlm.domains: file:/etc/lost.list");
    EXPECT_THROW(ADNames("OTHER\\a"), ConfFileException);
}

// Matching ignores case, while the message repeats the suffix as it was typed: "FAR.org" refuses
// "far.ORG". An inclusion list refuses the suffixes that it lacks, so "a@mil" fails when only
// far.org is included. The NetBIOS name of the joined domain passes even when it is excluded by
// name.
TEST_F(Names, AreRefusedAsConfigured) {
    const struct {
        const char *configuration, *name;
        std::optional<std::string> refusal;
    } cases[] = {
        {"quorad.excluded.upn.suffixes: FAR.org", "a@far.ORG", "Upn suffix is blocked: far.ORG"},
        {"quorad.included.upn.suffixes: far.org", "a@far.org", {}},
        {"quorad.included.upn.suffixes: far.org", "a@mil", "Upn suffix is blocked: mil"},
        {"quorad.excluded.domains: other.*", "a@other.test", "domain name is blocked: other.test"},
        {"quorad.excluded.domains: other.*", "CN=a,DC=other,DC=test",
         "domain name is blocked: OTHER.TEST"},
        {"quorad.excluded.ntlm.domains: other,corp", "OTHER\\a", "Domain is blocked: OTHER"},
        {"quorad.excluded.ntlm.domains: other,corp", "CORP\\a", {}},
        {"quorad.ldap.trust.local.domain.only: true", "CORP\\a", {}},
        {"quorad.included.ntlm.domains: other", "corp.test\\a", {}},
    };
    for (const auto& c : cases) {
        configure(c.configuration);
        EXPECT_EQ(ADNames(c.name).isBlocked(), c.refusal) << c.configuration << " " << c.name;
        // Splitting is independent of refusing: `parseName` has no `Blocking` argument and must
        // also accept the names that are blocked here.
        EXPECT_NO_THROW(parseName(c.name));
    }
    // The domain of an SPN is taken from its host, so excluding other.test also blocks
    // host/a.other.test.
    configure("quorad.excluded.domains: other.test");
    EXPECT_EQ(ADNames("host/a.other.test").toString(),
              "ADNames: host/a.other.test\n"
              "name: host/a.other.test type=SPN domain=other.test (blocked)\n");
    EXPECT_THAT([] { resolveNtlmName("a@other.test", ""); },
                testing::Throws<BaseException>(testing::Truly(isBlockedName)));
}

TEST_F(Names, AreCracked) {
    const struct {
        const char *full, *name, *domain;
        bool specified;
    } cases[] = {
        {"ann", "ann", "CORP.TEST", false},
        {"ann@far.org", "ann", "far.org", false},
        {"ann@other.test", "ann", "other.test", true},
        {"other/ann", "ann", "OTHER.TEST", true},
        {"CN=Ann,DC=x,DC=y", "CN=Ann,DC=x,DC=y", "X.Y", true},
    };
    for (const auto& c : cases) {
        const CrackedName cracked = crackName(c.full);
        EXPECT_THAT(cracked, testing::FieldsAre(c.name, c.domain, c.specified)) << c.full;
    }
    EXPECT_EQ(resolveNtlmName("ann", ""), "CORP+ann");
    // The name already has a domain, so the second argument has no effect.
    EXPECT_EQ(resolveNtlmName("CORP\\ann", "other.test"), "CORP\\ann");
    configure("quorad.ntlm.separators: _");
    EXPECT_EQ(resolveNtlmName("ann", "other.test"), "OTHER_ann");
}

// The second argument of `isOutBoundTrust` is the answer for an unlisted domain. The listed
// domains are asked with the opposite of the expected result, so that the fallback can't make a
// check pass.
TEST_F(Names, OfDomainsTellTheirTrust) {
    EXPECT_TRUE(isOutBoundTrust("oneway.test", false));
    EXPECT_FALSE(isOutBoundTrust("other.test", true));
    EXPECT_FALSE(isOutBoundTrust("corp.test", true));
    EXPECT_TRUE(isOutBoundTrust("nowhere.test", true));
    EXPECT_EQ(isForeignDomain("other.test"), Foreign::yes);
    EXPECT_EQ(isForeignDomain("nowhere.test"), Foreign::unknown);
    // No DNS server answers here.
    EXPECT_EQ(lookUpDomainInDNS("nowhere.test"), std::nullopt);

    // This list states that there are no outbound trusts, which overrides the fallback for
    // nowhere.test. It also lacks corp.test, which stays known as the joined domain.
    setDomainList(DomainList({{.name = "OTHER.TEST"}}, OutboundTrusts::none));
    EXPECT_FALSE(isOutBoundTrust("nowhere.test", true));
    EXPECT_TRUE(isKnownDomain("corp.test"));
    setStarted(false);
    EXPECT_TRUE(isKnownDomain("nowhere.test"));
}

// mycorp.test ends with the letters of corp.test but not after a dot, so it must not pass for a
// subdomain.
TEST_F(Names, OfUnlistedDomainsTellWhetherTheyAreOurs) {
    for (const bool followsTrusts : {true, false}) {
        configure(followsTrusts ? "" : "quorad.ldap.trust.enabled: false");
        EXPECT_FALSE(isOutsideOurForest("corp.test"));
        EXPECT_TRUE(isOutsideOurForest("other.test"));
        EXPECT_TRUE(isOutsideOurForest("mycorp.test"));
        // A new domain of ours, or another forest, which is listed only when trusts are followed.
        EXPECT_EQ(isOutsideOurForest("New.Corp.test"), !followsTrusts);
    }
}

TEST_F(Names, OfOurOwnDomainsCannotBeTakenByAnotherForest) {
    NtlmDomainMap map;
    // A trusted forest claims CORP first. The next call has a stronger source, so it takes the
    // name over and early.test vanishes from both maps.
    map.addMap("early.test", "CORP", trustedForest);
    map.addMap("corp.test", "CORP", ownForest);
    map.addMap("evil.test", "corp", trustedForest);
    // The new name EVIL leads to CORP.TEST, but the reverse entry keeps CORP, which came from a
    // stronger source.
    map.addMap("corp.test", "EVIL", trustedForest);
    // Only the first item yields a pair, and its third part is ignored.
    Props().loadText("quorad.ntlm.domains: lab.test:LAB:more, nocolon, ::X\n");
    map.loadDomainsFile();
    // Refused, because configuration outranks our own forest.
    map.addMap("eu.corp.test", "LAB", ownForest);

    std::ostringstream dump;
    map.dump(dump);
    EXPECT_EQ(dump.str(),
              "NTLM Name to AD Domain Map: \n"
              "    CORP(NTLM) -> CORP.TEST(AD)\n"
              "    EVIL(NTLM) -> CORP.TEST(AD)\n"
              "    LAB(NTLM) -> LAB.TEST(AD)\n"
              "\nAD to NTLM Domain Map:\n"
              "    CORP.TEST(AD) -> CORP(NTLM)\n"
              "    LAB.TEST(AD) -> LAB(NTLM)\n");
}

TEST_F(Names, OfUpnSuffixesOutliveTheProcess) {
    EXPECT_EQ(isAltUpnSuffix("shared.org"), ALTUPN_LOCAL_FOREST | ALTUPN_TRUSTED_FOREST);
    EXPECT_EQ(isAltUpnSuffix("far.org"), ALTUPN_TRUSTED_FOREST);
    EXPECT_EQ(isAltUpnSuffix("other.test"), 0);

    // The line break inside the second suffix must not turn into an entry for corp.test when the
    // file is read back.
    setAltUpnMap({{"b.test", {"X.org", "y.org\ncorp.test=z.org"}}, {"a.test", {}}});
    writeAltUPNToFile();
    setAltUpnMap({});
    // Together with the emptied map this forces the load to use what was saved.
    clearSettingCache();
    loadAltUPNFromFile();
    EXPECT_THAT(*getAltUpnMap(), ElementsAre(testing::Pair("b.test", ElementsAre("x.org"))));
}

}  // namespace
}  // namespace zorv
