#include <gtest/gtest.h>
#include <krb5.h>
#include <ldap.h>

#include "base/binding/canonical_names.h"
#include "base/binding/controller_walk.h"
#include "base/binding/gssapi_logon.h"
#include "base/binding/slots.h"
#include "base/locate/network_state.h"

namespace zorv {
namespace {

TEST(SecurityLayers, AreChosenFromTheOffer) {
    // For the offers 0 to 7.
    const struct {
        SecurityLayer security;
        std::array<int, 8> chosen;
    } cases[] = {
        {SecurityLayer::disabled, {0, 1, 0, 1, 0, 1, 0, 1}},
        {SecurityLayer::allowed, {0, 1, 2, 2, 4, 4, 4, 4}},
        {SecurityLayer::required, {0, 0, 0, 0, 4, 4, 4, 4}},
        {SecurityLayer::signOnly, {0, 0, 2, 2, 0, 0, 2, 2}},
    };
    for (const auto& c : cases)
        for (uint8_t offered = 0; offered < 8; ++offered)
            EXPECT_EQ(chooseLayer(c.security, offered), c.chosen[offered])
                << static_cast<int>(c.security) << " " << int{offered};
}

TEST(CanonicalNames, HaveADomainAndAName) {
    const struct {
        const char *text, *name, *domain;
    } cases[] = {
        {"example.com/Users/Some One", "Some One", "DC=example,DC=com"},
        {"example.com/Users/", "Users", "DC=example,DC=com"},
        {"example.com", "", "DC=example,DC=com"},
        {"example.com/", "", "DC=example,DC=com"},
        {"example.com/a\\/b", "a\\/b", "DC=example,DC=com"},
        {"example.com/a\\\\/b\\/", "b\\/", "DC=example,DC=com"},
        {"", "", ""},
    };
    for (const auto& c : cases) {
        const CanonicalName parsed = parseCanonicalName(c.text);
        EXPECT_EQ(parsed.name, c.name) << c.text;
        EXPECT_EQ(parsed.domain, c.domain) << c.text;
    }
}

// What comes of trying two controllers that fail like this.
struct Outcome {
    std::vector<std::string> tried;
    int code = 0;
    std::string text;
};
template <class First, class Second>
Outcome walk(const First& first, const Second& second, Failover failover = Failover::yes) {
    Outcome outcome;
    ControllerWalk controllers(
        "corp.test", serviceOf(ServiceType::ldap),
        [&](const ServerEntry& server) {
            outcome.tried.push_back(server.name);
            if (server.name == "dc1") throw first;
            if (server.name == "dc2") throw second;
        },
        failover);
    try {
        for (const char* name : {"dc1", "dc2", "dc1"})
            if (controllers.attempt({name})) return outcome;
        controllers.fail();
    } catch (const ZORVException& e) {
        outcome.code = e.rc();
        outcome.text = e.what();
    }
    return outcome;
}

TEST(ControllerWalk, StopsWhereOthersCannotHelp) {
    const auto kerberos = [](int code) { return KerberosException("kerberos", code); };
    const auto ldap = [](int code) { return LDAPException("ldap", code); };
    const auto down = ldap(LDAP_SERVER_DOWN);
    const auto unknown = kerberos(KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN);
    const auto refused = kerberos(KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN);
    const auto skewed = KerberosException("clock", KRB5KRB_AP_ERR_SKEW);
    const struct {
        const char* name;
        Outcome outcome;
        size_t tried;
        int code;
        const char* text;
    } cases[] = {
        {"password", walk(kerberos(KRB5KDC_ERR_PREAUTH_FAILED), down), 1, 1030, "bad password"},
        {"our clock", walk(skewed, skewed), 2, KRB5KRB_AP_ERR_SKEW, "clock"},
        {"clock, other down", walk(skewed, down), 2, KRB5KRB_AP_ERR_SKEW, "clock"},
        {"clock, other refuses", walk(skewed, refused), 2, KRB5KRB_AP_ERR_SKEW, "clock"},
        {"policy", walk(ldap(LDAP_STRONG_AUTH_REQUIRED), down), 1, LDAP_STRONG_AUTH_REQUIRED,
         "ldap"},
        {"configuration", walk(ConfFileException("none", 0), down), 1, 0, "none"},
        {"user", walk(unknown, down), 1, 1001, "unknown user"},
        {"one only", walk(down, down, Failover::no), 1, LDAP_SERVER_DOWN, "ldap"},
        {"one refuses", walk(refused, down), 2, KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN, "kerberos"},
        {"both refuse", walk(down, refused), 2, KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN, "kerberos"},
        {"no KDC", walk(kerberos(KRB5_KDC_UNREACH), down), 1, LDAP_CONNECT_ERROR,
         "reconnect failed: kerberos"},
        {"down", walk(down, down), 2, LDAP_CONNECT_ERROR, "reconnect failed: ldap"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.outcome.tried.size(), c.tried) << c.name;
        EXPECT_EQ(c.outcome.code, c.code) << c.name;
        EXPECT_EQ(c.outcome.text, c.text) << c.name;
    }
    agentExistsSlot().fill([] { return true; });
    EXPECT_EQ(walk(ConfFileException("none", 0), down).tried.size(), 2u);
    agentExistsSlot().fill({});
}

TEST(ControllerWalk, ReportsOnlyTheControllersOwnFaults) {
    const auto failures = [](const char* dc) { return networkState().getDCStat(dc).failures; };
    const unsigned first = failures("dc1"), second = failures("dc2");
    walk(KerberosException("no ticket", KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN),
         LDAPException("down", LDAP_SERVER_DOWN));
    walk(DNSUnavailableException("DNS is down"), KerberosException("no KDC", KRB5_KDC_UNREACH));
    const KerberosException skewed("clock", KRB5KRB_AP_ERR_SKEW);
    walk(skewed, skewed);
    EXPECT_EQ(failures("dc1"), first);
    EXPECT_EQ(failures("dc2"), second + 1);
    // The other one accepts our time.
    ControllerWalk controllers(
        "corp.test", serviceOf(ServiceType::ldap),
        [&](const ServerEntry& server) {
            if (server.name == "dc1") throw skewed;
        },
        Failover::yes);
    EXPECT_FALSE(controllers.attempt({"dc1"}));
    EXPECT_TRUE(controllers.attempt({"dc2"}));
    EXPECT_EQ(failures("dc1"), first + 1);
}

}  // namespace
}  // namespace zorv
