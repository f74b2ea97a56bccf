#include <future>

#include "base/agent/agent.h"
#include "base/binding/test_relay.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_name_server.h"
#include "base/foundation/files.h"
#include "base/foundation/result_codes.h"
#include "base/host/health.h"
#include "base/host/protected_credential.h"
#include "base/kerberos/ap_request.h"
#include "base/kerberos/logon.h"
#include "base/system/random_util.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class MachinePassword : public SampleAgentTest {
protected:
    ~MachinePassword() override {
        stopAgent();
        outputOf("rm -f /opt/velmora/bin/samba_info.sh");
    }

    static bool succeeds(const std::string& command) {
        return outputOf("(" + command + ") >/dev/null 2>&1; echo $?") == "0\n";
    }
    static bool keytabWorks() { return succeeds("kinit -k -c /tmp/check 'host1$'"); }
    // When Kerberos fails, `net` goes on with NTLM, which also takes the password before the last.
    static bool sambaIsJoined() {
        return outputOf("net ads testjoin </dev/null 2>&1; true") == "Join is OK\n";
    }
    static bool hasPendingKeys() { return succeeds("ls /var/velmorix/pending.*.keytab"); }
    static void setInDirectory(const std::string& password) {
        inDirectory("sam.setpassword('(sAMAccountName=host1$)', '" + password + "')");
    }
    static int codeOfChange(std::string_view password) {
        try {
            changePassword(password, UseKrbCache::yes);
            return 0;
        } catch (const ZORVException& e) {
            return e.rc();
        }
    }
    // The password service refuses connections from now on.
    struct RefusedKpasswd {
        RefusedKpasswd(const std::string& protocols = "tcp, udp") {
            outputOf(
                "nft 'table ip kpasswd { chain out { type filter hook output priority 0; meta "
                "l4proto { " +
                protocols + " } th dport 464 reject; }; }'");
        }
        ~RefusedKpasswd() { outputOf("nft delete table ip kpasswd"); }
    };

    // Joins a Samba on this host with the same account, and resets that account.
    static void joinSamba() {
        outputOf(
            "rm -rf /tmp/member; mkdir -p /tmp/member /etc/samba;"
            "install -D -t /opt/velmora/bin $SOURCE/partners/standins/samba_info.sh");
        std::string configuration =
            "[global]\nserver role = member server\nrealm = CORP.TEST\nworkgroup = CORP\n"
            "username map = /tmp/member/users\nmin domain uid = 0\n";
        for (const std::string key :
             {"private dir", "lock directory", "state directory", "cache directory"})
            configuration += key + " = /tmp/member\n";
        writeFile("/etc/samba/smb.conf", configuration);
        writeFile("/tmp/member/users", "root = CORP\\Administrator\n");
        outputOf("net ads join --no-dns-updates -U Administrator%$DOMAIN_PASSWORD 2>&1");
        setInDirectory("host1");
    }

    ShiftedClock m_clock;
};

TEST_F(MachinePassword, IsChangedAndOldTicketsStayGood) {
    writeFile("/etc/hook", "#!/bin/sh\necho ran >>/tmp/hook.log\n", 0755);
    configure("quorad.krb5.password.change.hook: /etc/hook");
    startAgent();
    EXPECT_EQ(pwdChangeStatusText(), "No password change attempt since last quorad restart");
    ProtectedCredential proxy("httpproxy");
    proxy.setCred("proxy", "hunter2");
    proxy.writeFile();
    outputOf(
        "echo $DOMAIN_PASSWORD | kinit -c /tmp/user Administrator; kvno -c /tmp/user "
        "host/host1.corp.test;"
        "cp /etc/krb5.keytab /tmp/old.keytab");

    EXPECT_EQ(codeOfChange(newPassword()), 0);
    EXPECT_THAT(pwdChangeStatusText(), HasSubstr("Status: Success"));
    EXPECT_TRUE(keytabWorks());
    EXPECT_FALSE(hasPendingKeys());
    EXPECT_FALSE(succeeds("kinit -kt /tmp/old.keytab -c /tmp/check 'host1$'"));
    EXPECT_TRUE(succeeds("kvno -c /tmp/user -k /etc/krb5.keytab host/host1.corp.test"));

    outputOf("chmod o+w /etc/hook");
    configure("quorad.krb5.keytab.entries: 1");
    EXPECT_EQ(codeOfChange(newPassword()), 0);
    EXPECT_EQ(readFile("/tmp/hook.log"), "ran\n");
    EXPECT_FALSE(succeeds("kvno -c /tmp/user -k /etc/krb5.keytab host/host1.corp.test"));
    proxy.readFile(/*reload=*/true);
    EXPECT_EQ(proxy.getSecret()->view(), "hunter2");
}

TEST_F(MachinePassword, IsChangedAlthoughTheAnswerIsLost) {
    writeFile("/var/velmorix/httpproxy.cred", "damaged");
    startAgent();
    const std::string before = readFile("/etc/krb5.keytab");
    const RefusedKpasswd datagrams("udp");
    Relay relay("10.77.0.1", 464);
    relay.rewriteMessages([](const std::string&) { return std::string("\0\0\0\1x", 5); });
    EXPECT_EQ(codeOfChange(newPassword()), 0);
    EXPECT_NE(readFile("/etc/krb5.keytab"), before);
    EXPECT_TRUE(keytabWorks());
}

TEST_F(MachinePassword, IsChangedWhileAClientShowsATicketInTheNewKey) {
    startAgent();
    const auto logOnByKerberos = [] {
        KerberosContext context;
        const Logon ticket = getCredentialsForPrincipal(context, "Administrator@CORP.TEST",
                                                        getenv("DOMAIN_PASSWORD"),
                                                        {.service = "host/host1.corp.test"});
        checkKerberos(ticket.code, "get a ticket");
        const KerberosData token = makeApRequest(context, *ticket.creds);
        return getKerberosUser(textOf(*token), "host").user.getString("sAMAccountName");
    };
    std::future<std::string> logon;
    {
        const RefusedKpasswd datagrams("udp");
        Relay relay("10.77.0.1", 464);
        // The controller has the new password now, and the agent doesn't know yet.
        relay.rewriteMessages([&](std::string answer) {
            logon = std::async(std::launch::async, logOnByKerberos);
            logon.wait_for(1s);
            return answer;
        });
        EXPECT_EQ(codeOfChange(newPassword()), 0);
    }
    EXPECT_EQ(logon.get(), "Administrator");
}

TEST_F(MachinePassword, ThatArrivesLateIsVerifiedAgain) {
    configure(
        "quorad.krb5.password.change.verify.retries: 2\n"
        "quorad.krb5.password.change.verify.interval: 600");
    startAgent();
    const RefusedKpasswd refused;
    EXPECT_EQ(codeOfChange("Late.Passw0rd"), result::IN_PROGRESS);
    EXPECT_EQ(codeOfChange("Other.Passw0rd"), result::IN_PROGRESS);
    m_clock.advance(601s);
    awaitBackgroundWork();
    EXPECT_EQ(pwdChangeStatus(), PwdChangeStatus::inProgress);
    EXPECT_FALSE(IsSubSystemHealthy(HEALTH_HOST_PWD));

    setInDirectory("Late.Passw0rd");
    m_clock.advance(601s);
    awaitBackgroundWork();
    EXPECT_EQ(pwdChangeStatus(), PwdChangeStatus::success);
    EXPECT_TRUE(IsSubSystemHealthy(HEALTH_HOST_PWD));
    EXPECT_TRUE(keytabWorks());
}

TEST_F(MachinePassword, ThatCouldNotBeVerifiedIsKeptUntilItsFateIsKnown) {
    startAgent();
    const RefusedKpasswd refused;
    EXPECT_EQ(codeOfChange("Later.Passw0rd"), KRB5KDC_ERR_PREAUTH_FAILED);
    EXPECT_EQ(pwdChangeStatus(), PwdChangeStatus::verificationFailed);
    EXPECT_EQ(outputOf("stat -c %a /var/velmorix/pending.*"), "600\n");
    ageBindings();
    setInDirectory("Later.Passw0rd");
    ageBindings();
    EXPECT_TRUE(keytabWorks());
    EXPECT_FALSE(hasPendingKeys());
    EXPECT_TRUE(succeeds("kvno -c /tmp/check -k /etc/krb5.keytab host/host1.corp.test"));

    EXPECT_NE(codeOfChange("Never.Passw0rd"), 0);
    EXPECT_TRUE(hasPendingKeys());
    m_clock.advance(11min);
    ageBindings();
    EXPECT_FALSE(hasPendingKeys());
    EXPECT_TRUE(keytabWorks());
}

TEST_F(MachinePassword, SurvivesACrashOrAFullDiskAtEveryStep) {
    // The disk changes only when a file is renamed or removed, and its directory is synced then.
    const std::pair<std::string, std::string> faults[] = {
        {"-e inject=renameat:signal=KILL", ""},
        {"-P /var/velmorix -P /etc -e inject=fsync:signal=KILL", ""},
        {"-e inject=renameat:error=ENOSPC", "+"},
    };
    configure("quorad.cache.disable: true");
    startAgent();
    stopAgent();
    int recoveries = 0;
    for (const auto& [fault, andLater] : faults) {
        std::string answer;
        for (int number = 1; answer.find("Status: Success") == answer.npos; ++number) {
            SCOPED_TRACE(fault + " " + std::to_string(number));
            ASSERT_LT(number, 15) << answer;
            answer = outputOf(
                "exec 2>&1; echo machine-password | ASAN_OPTIONS=detect_leaks=0 strace -o "
                "/dev/null " +
                fault + ":when=" + std::to_string(number) + andLater +
                " $BUILD/tests/agent_console/agent_console; true");
            if (!keytabWorks()) ++recoveries;
            startAgent();
            ASSERT_TRUE(isConnected()) << answer;
            ASSERT_TRUE(keytabWorks()) << answer;
            stopAgent();
        }
    }
    EXPECT_EQ(recoveries, 2)
        << "one crash and one full disk come between the change and the keytab";
}

TEST_F(MachinePassword, OfAnAccountThatWasResetIsReplacedAndGoesToSamba) {
    joinSamba();
    EXPECT_FALSE(sambaIsJoined());
    startAgent();
    EXPECT_TRUE(isConnected());
    EXPECT_TRUE(keytabWorks());
    EXPECT_TRUE(sambaIsJoined());

    // Each ends its whole process group when it is told to end.
    const TestDaemon winbindd({"/usr/bin/setsid", "winbindd", "-F", "--no-process-group"});
    const TestDaemon smbd({"/usr/bin/setsid", "smbd", "-F", "--no-process-group"});
    outputOf(
        "for try in $(seq 300); do wbinfo -p && ss -Hltn sport = :445 | grep . && exit;"
        "sleep 0.1; done 2>&1; exit 1");
    for (const std::string useLibTdb : {"true", "false"}) {
        configure("samba.interop.uselibtdb: " + useLibTdb);
        // Samba tells the newer of its two records by a time in seconds.
        m_clock.advance(2s);
        const std::string password = "Shared.Passw0rd." + useLibTdb;
        outputOf(
            "echo $DOMAIN_PASSWORD | kinit -c /tmp/client Administrator;"
            "kvno -c /tmp/client cifs/host1.corp.test");
        EXPECT_EQ(codeOfChange(password), 0);
        EXPECT_EQ(outputOf("tdbdump -k SECRETS/MACHINE_PASSWORD/CORP /tmp/member/secrets.tdb"),
                  password + "\\00");
        EXPECT_TRUE(sambaIsJoined()) << useLibTdb;
        EXPECT_TRUE(
            succeeds("KRB5CCNAME=/tmp/client smbclient --use-kerberos=required -c quit "
                     "//host1.corp.test/IPC$"))
            << "the client's ticket is from before the change";
    }

    // Only keys are left of a change that was interrupted.
    configure("samba.interop.uselibtdb: true");
    {
        const RefusedKpasswd refused;
        EXPECT_NE(codeOfChange("Lost.Passw0rd"), 0);
    }
    setInDirectory("Lost.Passw0rd");
    restartAgent();
    ageBindings();
    awaitBackgroundWork();
    EXPECT_TRUE(sambaIsJoined());
    EXPECT_TRUE(keytabWorks());
    EXPECT_FALSE(hasPendingKeys());
}

}  // namespace
}  // namespace zorv
