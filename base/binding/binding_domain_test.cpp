#include <gmock/gmock.h>
#include <ldap.h>

#include "base/binding/ad_binding.h"
#include "base/binding/machine_binding.h"
#include "base/binding/test_live_controller.h"
#include "base/binding/test_relay.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/keytab_writer.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/machine_credentials.h"
#include "base/kerberos/test_domain.h"
#include "base/kerberos/user_ccache.h"
#include "base/ldap/paged_search.h"
#include "base/locate/network_state.h"
#include "base/locate/startup.h"

namespace zorv {
namespace {

constexpr const char* DC1 = "dc1.corp.test";
const ADTarget CORP{.domain = "corp.test"};
const std::string PEOPLE = "OU=People,DC=corp,DC=test";

Shredder password() { return Shredder(getenv("DOMAIN_PASSWORD")); }

using BindingPtr = std::shared_ptr<ADBinding>;
BindingPtr administrator(const ADTarget& target = CORP) {
    return std::make_shared<ADBinding>(target, "Administrator", password());
}

// A cache file with the administrator's ticket.
std::string administratorsCache() {
    KerberosContext context;
    const Logon logon = getCredentialsForPrincipal(context, "Administrator@CORP.TEST", password());
    const std::string name = "FILE:/tmp/administrator";
    storeUserCredentials(context, name, {0, 0, "root"}, *logon.creds);
    return name;
}

class BindingInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() {
        startLocating();
        saveSetting("domain", "corp.test", SettingAccess::open);
        saveSetting("host", "host1.corp.test", SettingAccess::open);
        inDirectory(R"END(
sam.newcomputer("host1")
sam.enable_account("(sAMAccountName=host1$)")
sam.setpassword("(sAMAccountName=host1$)", "Machine.password", force_change_at_next_login=False))END");
        const KerberosContext context;
        const KerberosPrincipal host = snameToPrincipal(context);
        writeKrb5Keytab(context, "Machine.password",
                        {.principal = host, .computerName = "host1$", .kvno = 2});
    }
};

// The ways to log on, the levels of protection and the controller's policy, with messages that
// arrive in all kinds of pieces.
TEST_F(BindingInDomain, LogsOnInEveryWayAtEveryLevel) {
    Relay relay("10.77.0.1");

    const std::string cache = administratorsCache();
    const struct {
        const char* name;
        std::function<BindingPtr()> make;
    } logons[] = {
        {"password", [] { return administrator(); }},
        {"cache", [&] { return std::make_shared<ADBinding>(CORP, cache); }},
        {"keytab", [] { return std::make_shared<ADBinding>(CORP, bindWithMachineCredentials()); }},
    };
    const struct {
        const char* name;
        bool isPacked, isSealed;
    } levels[] = {{"disabled", false, false},
                  {"signonly", true, false},
                  {"allowed", true, true},
                  {"required", true, true}};
    size_t pieceSize = 1;
    for (const bool isStrict : {true, false}) {
        if (!isStrict) LiveController("DC1").set("ldap server require strong auth = no");
        for (const auto& level : levels) {
            for (const auto& logon : logons) {
                SCOPED_TRACE(std::string(level.name) + " by " + logon.name +
                             (isStrict ? ", strict" : ""));
                Props().setProperty("quorad.ldap.packet.encrypt", "allowed");
                const BindingPtr binding = logon.make();
                Props().setProperty("quorad.ldap.packet.encrypt", level.name);
                relay.split(pieceSize = pieceSize * 7 % 5003);
                try {
                    binding->connect(DC1, "", Failover::no);
                    EXPECT_TRUE(level.isPacked || !isStrict);
                } catch (const LDAPException& e) {
                    EXPECT_EQ(e.rc(), LDAP_STRONG_AUTH_REQUIRED) << e.what();
                    EXPECT_TRUE(!level.isPacked && isStrict) << e.what();
                    continue;
                }
                EXPECT_EQ(binding->getPeerAddress(), "10.77.0.1:389");
                relay.takeTraffic();
                EXPECT_EQ(binding->search({.filter = "(cn=user001*)", .base = PEOPLE}).size(), 10u);
                const std::string traffic = relay.takeTraffic();
                EXPECT_EQ(traffic.starts_with('\0'), level.isPacked);
                EXPECT_EQ(traffic.find("user0011@corp.test") == traffic.npos, level.isSealed);
            }
        }
    }
    Props().deleteProperty("quorad.ldap.packet.encrypt");
}

}  // namespace
}  // namespace zorv
