#include "base/directory/find.h"

#include "base/cache/object_helper.h"
#include "base/directory/canonical_spn.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/own_computer.h"
#include "base/directory/paged_search_data.h"
#include "base/directory/sid_domains.h"
#include "base/directory/test_directory_agent.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_queries.h"
#include "base/kerberos/test_domain.h"

namespace zorv {
namespace {

const std::string CY = "CN=cy,OU=Staff,DC=corp,DC=test";
const std::string HOST1 = "CN=host1,CN=Computers,DC=corp,DC=test";
const std::string OTHER_ADMIN = "CN=Administrator,CN=Users,DC=other,DC=test";

class Find : public DirectoryTest {
protected:
    // Returns the SID of the other forest's administrator.
    static SID knowDomains(TrustDirection direction) {
        const SID admin = find(OTHER_ADMIN, userAttributes(), CacheOps::none).sid();
        setDomainList(DomainList({{.name = "CORP.TEST", .sid = fetch(ANN).sid().domainSID()},
                                  {.name = "OTHER.TEST",
                                   .sid = admin.domainSID(),
                                   .trustDirection = direction,
                                   .foreign = true},
                                  // A realm without Active Directory has no SID.
                                  {.name = "MIT.TEST",
                                   .sid = placeholderSid(),
                                   .trustDirection = TrustDirection::outbound,
                                   .foreign = true}}));
        ntlmDomainMap().addMap("OTHER.TEST", "OTHER", NtlmNameSource::trustedForest);
        return admin;
    }

    static std::string resolve(const std::string& name) {
        try {
            return dnOf(findPrincipal(name, UnixOnly::no, defaultOps));
        } catch (const ZORVException& error) {
            return isBlockedName(error) ? "blocked" : error.what();
        }
    }

    static std::string canonical(const std::string& spn) {
        return CanonicalSpn(spn).canonicalize(*dcBinding(), *gcBinding(), getBinding);
    }
};

TEST_F(Find, TakesOurOwnSidsOnlyFromForestsThatWeTrustWithThem) {
    const SID ann = fetch(ANN).sid();
    const auto trust = [](const char* name, const char* holder, int attributes) {
        return DomainInfo{.dn = VS("CN=%s,CN=System,%s", name, holder),
                          .name = name,
                          .trustAttributes = attributes,
                          .foreign = true};
    };
    constexpr char OURS[] = "DC=corp,DC=test", THEIRS[] = "DC=other,DC=test";
    constexpr int RELAXED = TRUST_FOREST_TRANSITIVE | TRUST_TREAT_AS_EXTERNAL;
    setDomainList(DomainList({{.dn = OURS, .name = "CORP.TEST", .sid = ann.domainSID()},
                              trust("OTHER.TEST", OURS, TRUST_FOREST_TRANSITIVE),
                              trust("SUB.OTHER.TEST", THEIRS, RELAXED),
                              trust("MIGRATING.TEST", OURS, RELAXED),
                              trust("EXTERNAL.TEST", OURS, 0),
                              trust("QUARANTINED.TEST", OURS, TRUST_QUARANTINED)}));
    const std::pair<const char*, bool> cases[] = {
        {"CORP.TEST", false},      {"OTHER.TEST", true},     {"SUB.OTHER.TEST", true},
        {"MIGRATING.TEST", false}, {"EXTERNAL.TEST", false}, {"QUARANTINED.TEST", true}};
    for (const auto& [domain, isForged] : cases)
        EXPECT_EQ(isForgedSid(ann, domain), isForged) << domain;
}

TEST_F(Find, ResolvesEveryFormOfName) {
    inDirectory("sam.modify_ldif('dn: " + BOB +
                "\\nchangetype: modify\\nreplace: userPrincipalName\\n"
                "userPrincipalName: robert@example.org\\n')");
    inDirectory("sam.modify_ldif('dn: " + ANN +
                "\\nchangetype: modify\\nadd: altSecurityIdentities\\n"
                "altSecurityIdentities: Kerberos:archer@MIT.TEST\\n')");
    const SID otherAdmin = knowDomains(TrustDirection::twoWay);
    setAltUpnSuffixes("corp.test", {"example.org", "banned.org"});
    configure("quorad.excluded.upn.suffixes", "banned.org");
    const ADObject ann = fetch(ANN);
    const std::pair<std::string, std::string> cases[] = {
        {"cn=ANN,ou=Staff,dc=corp,dc=test", ANN},
        {ann.sid().toDN(), ANN},
        {ann.guid().toDN(), ANN},
        {ann.toString(), ANN},
        {"Ann", ANN},
        {"CORP\\ann", ANN},
        {"corp+ann", ANN},
        {"Ann Archer", ANN},
        {"cy@corp.test", CY},
        {"cy.cooper@CORP.TEST", CY},
        {"robert@example.org", BOB},
        {"archer@MIT.TEST", ANN},
        {"host1$", HOST1},
        {"host/host1.corp.test@CORP.TEST", HOST1},
        {"host/host1", HOST1},
        {"OTHER\\Administrator", OTHER_ADMIN},
        {"Administrator@other.test", OTHER_ADMIN},
        {otherAdmin.toDN(), OTHER_ADMIN},
        {"ann@banned.org", "blocked"},
        {"nobody", ""},
        {"", ""},
        {"a*", ""},
        {"*)(cn=ann", ""},
        {"staff", ""},
        {"CN=staff,OU=Staff,DC=corp,DC=test", ""},
        {"CN=ann,DC=nowhere,DC=test", ""},
        {"no,DN,DC=corp,DC=test", ""},
        {"OTHER\\ann", ""},
        {"ann@nowhere.test", ""},
        {Guid::generate().toDN(), ""},
        {"<SID=zz>", ""},
        {SID("S-1-5-21-1-2-3-4").toDN(), ""},
    };
    emptyCaches();
    for (const char* state : {"cold", "warm", "expired"}) {
        for (const auto& [name, dn] : cases) EXPECT_EQ(resolve(name), dn) << name << ", " << state;
        if (state == std::string("warm")) age();
    }
    EXPECT_EQ(getBindings().size(), 3u);
}

TEST_F(Find, FollowsTheConfigurationForBareNames) {
    knowDomains(TrustDirection::twoWay);
    configure("quorad.preferred.login.domains", "other.test corp.test");
    EXPECT_EQ(resolve("cy.cooper"), CY);
    EXPECT_EQ(resolve("cy"), CY);
    configure("quorad.lookup.preferred.login.domains.only", "true");
    EXPECT_EQ(resolve("cy"), "");
    EXPECT_EQ(resolve("Cy Cooper"), "");
    configure("quorad.user.computers", "false");
    EXPECT_EQ(resolve(HOST1), "");
    EXPECT_EQ(dnOf(findPrincipal(CY, UnixOnly::yes, defaultOps)), "");
    configure("quorad.excluded.domains", "other.test");
    EXPECT_EQ(resolve("Administrator@other.test"), "blocked");
}

TEST_F(Find, SaysNotFoundWithoutAGlobalCatalogOnlyInAForestOfOneDomain) {
    gcBinding()->unexpectedDisconnect("test");
    EXPECT_EQ(resolve("Ann Archer"), ANN);
    EXPECT_TRUE(couldNotAsk([] { findPrincipal("nobody", UnixOnly::no, defaultOps); }));
    knowDomains(TrustDirection::twoWay);
    EXPECT_EQ(resolve("nobody"), "");
    EXPECT_EQ(
        searchGCorDC("(cn=ann)", "OU=Staff,DC=corp,DC=test", {"cn"}, {"cn"}, defaultOps).size(),
        1u);
}

TEST_F(Find, KnowsAnObjectByItsFormerSid) {
    const SID former("S-1-5-21-7-8-9-1000");
    inDirectory("import ldb\nm = ldb.Message(ldb.Dn(sam, '" + CY +
                "'))\nm['a'] = ldb.MessageElement('" + former.toMSString() +
                "', ldb.FLAG_MOD_ADD, 'sIDHistory')\nsam.modify(m, ['relax:0'])");
    for (int round = 0; round < 2; ++round, age()) {
        EXPECT_EQ(domainFromSID(former), "CORP.TEST");
        EXPECT_EQ(dnOf(find(former, userAttributes(), defaultOps)), CY);
    }

    inDirectory("import ldb\nm = ldb.Message(ldb.Dn(sam, '" + CY +
                "'))\nm['a'] = ldb.MessageElement([], ldb.FLAG_MOD_DELETE, 'sIDHistory')\n"
                "sam.modify(m, ['relax:0'])");
    EXPECT_EQ(dnOf(fetch(former.toDN())), "");
}

TEST_F(Find, IsNotMisledByWhatAnotherDomainLacks) {
    knowDomains(TrustDirection::twoWay);
    const Guid ann = fetch(ANN).guid();
    const auto askTheWrongDomain = [&] {
        dcCache().flushGuid(ann);
        EXPECT_EQ(resolve(ann.toDN() + ";CN=ann,DC=other,DC=test"), "");
    };
    askTheWrongDomain();
    EXPECT_EQ(dnOf(find(ann, userAttributes(), defaultOps)), ANN);

    const SearchRequest request{.filter = "(sAMAccountName=ann)", .attributes = userAttributes()};
    for (int round = 0; round < 2; ++round) {
        askTheWrongDomain();
        EXPECT_EQ(dcBinding()->search(request).size(), 1u);
        askTheWrongDomain();
        EXPECT_EQ(searchAllPages(dcBinding(), request, defaultOps).size(), 1u);
    }
}

TEST_F(Find, TakesTheCachedUserOfAPreferredDomainOnlyForABareName) {
    // As the index of users answers with the settings below.
    struct Users final : ObjectHelper, IDLookUp {
        explicit Users(GuidIndex& unused) : IDLookUp(unused, unused) {}
        IDLookUp* getIDLookUp() override { return this; }
        bool isUnixName(std::string_view) const override { return false; }
        Guid indexOf(std::string_view) const override { return preferred; }
        Guid indexOf(std::string_view, std::string_view, std::string_view) const override {
            return preferred;
        }
        Guid preferred;
    };
    configure("quorad.preferred.login.domains", "other.test");
    configure("quorad.cache.use.preferred.login.domains", "true");
    knowDomains(TrustDirection::twoWay);
    GuidIndex unused("unused");
    Users users(unused);
    registerObjectHelper(AD_USER_CATEGORY, &users);
    users.preferred = find(OTHER_ADMIN, userAttributes(), defaultOps).guid();
    EXPECT_EQ(resolve("CORP\\Administrator"), "CN=Administrator,CN=Users,DC=corp,DC=test");
    EXPECT_EQ(resolve("Administrator"), OTHER_ADMIN);
    registerObjectHelper(AD_USER_CATEGORY, nullptr);
}

TEST_F(Find, MakesPlaceholdersForADomainThatDoesNotTrustOurs) {
    struct Zone final : ObjectHelper {
        void prepare(ADObject& fresh, const ADObject&, CacheOps) override {
            if (isPlaceholder(fresh) && fresh.sid().rid() == 500) fresh["sAMAccountName"] = "admin";
        }
    } zone;
    registerObjectHelper(AD_USER_CATEGORY, &zone);
    const SID admin = knowDomains(TrustDirection::outbound);
    SID guest = admin;
    guest.setRid(501);

    const ADObject placeholder = find(admin, userAttributes(), defaultOps);
    ASSERT_TRUE(isPlaceholder(placeholder));
    EXPECT_TRUE(isOutBoundTrust(placeholder, false));
    EXPECT_EQ(getPrincipalKey(placeholder), lower("cn=" + admin.toMSString()));
    EXPECT_EQ(getPrincipalKey(fetch(ANN)), lower(ANN));
    EXPECT_EQ(dnOf(find(placeholder.toString(), userAttributes(), defaultOps)), placeholder.dn());
    EXPECT_EQ(dnOf(find(guest, userAttributes(), defaultOps)), "");
    EXPECT_EQ(resolve("Administrator@other.test"), "");
    EXPECT_EQ(getForeignUser("Al", "Other.Test", defaultOps).guid(),
              getForeignUser("al", "other.test", defaultOps).guid());

    knowDomains(TrustDirection::twoWay);
    EXPECT_EQ(dnOf(find(admin, userAttributes(), defaultOps)), OTHER_ADMIN);
    EXPECT_TRUE(dcCache().fetch(placeholder.guid()).isNull());
    registerObjectHelper(AD_USER_CATEGORY, nullptr);
}

TEST_F(Find, CanonicalizesServicePrincipalNames) {
    inDirectory("sam.modify_ldif('dn: " + ANN +
                "\\nchangetype: modify\\nadd: servicePrincipalName\\n"
                "servicePrincipalName: HTTP/web\\nservicePrincipalName: HTTP/web.corp.test\\n')");
    const std::pair<const char*, const char*> cases[] = {
        {"host/host1", "host/host1.corp.test@CORP.TEST"},
        {"host/host1.corp.test@CORP.TEST", "host/host1.corp.test@CORP.TEST"},
        {"CIFS/host1.corp.test", "CIFS/host1.corp.test@CORP.TEST"},
        {"HTTP/web", "HTTP/web.corp.test@CORP.TEST"},
        {"nfs/host1.corp.test", ""},
        {"host1", ""},
    };
    for (const auto& [spn, expected] : cases) EXPECT_EQ(canonical(spn), expected) << spn;

    // Only the global catalog finds the owner, who is read in its own domain then.
    const BindingPtr other = getBinding("OTHER.TEST");
    const CanonicalSpn spn("host/host1");
    const ADObjectList owners = spn.findObjsWithSpn(*other, *gcBinding(), getBinding, "Computer");
    ASSERT_EQ(owners.size(), 1u);
    EXPECT_EQ(owners[0].getString("sAMAccountName"), "host1$");
    EXPECT_TRUE(spn.findObjsWithSpn(*other, *gcBinding(), nullptr, "Computer").empty());
}

TEST_F(Find, AsksTheDirectoryWhetherTheMachineAccountIsEnabled) {
    const auto setFlags = [](const char* flags) {
        inDirectory("sam.modify_ldif('dn: " + HOST1 +
                    "\\nchangetype: modify\\nreplace: userAccountControl\\nuserAccountControl: " +
                    flags + "\\n')");
    };
    const Guid guid = findComputer(nullptr, UseCache::yes).guid();
    updateJoinedDomain([&](JoinedDomain& facts) { facts.computerGuid = guid; });
    EXPECT_TRUE(isMachineAccountEnabled(nullptr));
    setFlags("4098");
    EXPECT_FALSE(isMachineAccountEnabled(nullptr));
    setFlags("4096");

    updateJoinedDomain([](JoinedDomain& facts) { facts.computerGuid = Guid::generate(); });
    EXPECT_THROW(findComputer(nullptr, UseCache::yes), BaseException);
    findSite();
    EXPECT_EQ(joinedDomain()->site, "Default-First-Site-Name");
    EXPECT_EQ(getBestLocalSiteDC("CORP.TEST", false), "dc1.corp.test");
}

}  // namespace
}  // namespace zorv
