#include "base/agent/agent.h"
#include "base/agent/pending_keys.h"
#include "base/binding/test_relay.h"
#include "base/dns/test_daemon.h"
#include "base/system/random_util.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

class MachinePasswordWithoutReplication : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        outputOf(
            "$ON_DC2 nft 'table ip apart { chain in { type filter hook input priority 0; "
            "ip saddr 10.77.0.1 drop; }; }'");
    }

    static bool keytabWorksAt(const std::string& controller) {
        return outputOf("printf '[realms]\\nCORP.TEST = {\\nkdc = " + controller +
                        "\\n}\\n[libdefaults]\\ndns_lookup_kdc = false\\n' >/tmp/one.conf; "
                        "KRB5_CONFIG=/tmp/one.conf "
                        "kinit -k -c /tmp/check 'host1$@CORP.TEST' 2>/dev/null; echo $?") == "0\n";
    }
};

TEST_F(MachinePasswordWithoutReplication, IsProvenOnlyWhereItWasChanged) {
    startAgent();
    {
        // The controller's KDC is lost at the moment at which it has taken the password.
        Relay relay("10.77.0.1", 464);
        relay.rewriteMessages([](const std::string& answer) {
            outputOf(
                "nft 'table ip gone { chain out { type filter hook output priority 0; "
                "ip daddr 10.77.0.1 meta l4proto { tcp, udp } th dport { 88, 389 } reject; }; }'");
            return answer;
        });
        // The other controller would call the password wrong.
        EXPECT_THAT([] { changePassword(newPassword(), UseKrbCache::yes); },
                    testing::Throws<KerberosException>(
                        testing::Property(&ZORVException::rc, KRB5_KDC_UNREACH)));
    }
    // That the other controller takes the old password says nothing about the new one.
    outputOf("touch -d yesterday /var/velmorix/pending.dc1.corp.test.keytab");
    EXPECT_FALSE(finishInterruptedChange());
    EXPECT_TRUE(keytabWorksAt("10.77.2.1"));

    outputOf("nft delete table ip gone");
    restartAgent();
    EXPECT_TRUE(isConnected());
    EXPECT_TRUE(keytabWorksAt("10.77.0.1"));

    changePassword(newPassword(), UseKrbCache::yes);
    EXPECT_TRUE(keytabWorksAt("10.77.0.1"));
    EXPECT_FALSE(keytabWorksAt("10.77.2.1"));
    updateKrb5ConfWithDomains();
    EXPECT_NO_THROW(outputOf("kinit -k -c /tmp/check 'host1$'"));
}

TEST_F(MachinePasswordWithoutReplication, IsRecoveredElsewhereWhenItsControllerIsGone) {
    const std::string password = "Replicated.Passw0rd";
    startAgent();
    const KerberosContext context;
    const KerberosPrincipal machine = parsePrincipal(context, "host1$@CORP.TEST");
    savePendingKeys(context, "dc1.corp.test", password,
                    {.principal = machine, .computerName = "host1$", .kvno = 0});
    // The first controller has passed the password on, and never comes back. The keytab holds
    // higher key versions than the second one has seen.
    inDirectory("sam.setpassword('(sAMAccountName=host1$)', '" + password + "')", "DC2");
    stopController("DC1");
    restartAgent();
    EXPECT_TRUE(isConnected());
    EXPECT_TRUE(keytabWorksAt("10.77.2.1"));
    stopAgent();
}

}  // namespace
}  // namespace zorv
