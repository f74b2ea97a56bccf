#include "base/host/auto_edit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "base/dns/test_daemon.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/test_log.h"
#include "base/host/config_scripts.h"
#include "base/host/ldap_config.h"
#include "base/host/pam_config.h"
#include "base/host/test_logins.h"
#include "base/kerberos/krb5_conf.h"

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::Not;

// The host's files with their modes, owners, link texts and contents.
std::string listFiles() {
    return outputOf(
        "cd /etc; files='pam.d pam.shared nsswitch.conf* nscd.conf*';"
        "find $files -printf '%p %m %u %l\\n' | sort; find $files -type f | sort | xargs md5sum");
}

void expectWorkingLogins() {
    EXPECT_NO_THROW(outputOf(R"sh(set -e; exec 2>&1
        test -z "$(find -L /etc/pam.d -type l -not -name '*.temp.*')"
        getent passwd root
        pamtester su root authenticate acct_mgmt)sh"));
    const std::string users = whoGetsIn("other");
    EXPECT_THAT(users, HasSubstr("root:secret"));
    EXPECT_THAT(users, Not(HasSubstr("wrong")));
}

class AutoEdit : public testing::Test {
protected:
    // Debian's own files. Three of them are reached through a relative link, an absolute one, and
    // two links to the same file.
    static void SetUpTestSuite() {
        prepareLogins();
        outputOf(
            R"(set -e; cd /etc; mkdir pam.shared; mv pam.d/common-auth pam.d/common-account pam.shared
            ln -s ../pam.shared/common-auth pam.d/common-auth
            ln -s /etc/pam.shared/common-account pam.d/common-account
            echo 'auth required pam_unix.so' >pam.shared/ftp; chown daemon pam.shared/ftp
            ln -s ../pam.shared/ftp pam.d/ftp; ln -s ../pam.shared/ftp pam.d/vsftpd
            tar cf /tmp/etc.tar pam.d pam.shared nsswitch.conf nscd.conf
            mkdir -p /opt/velmora/scripts /opt/velmora/bin)");
    }

    AutoEdit() { reset(); }

    static void reset() {
        outputOf("cd /etc; rm -rf pam.d pam.shared ns*.conf* /tmp/*.calls; tar xf /tmp/etc.tar");
        Props().loadText("autoedit.via.binary: true\nquorad.autoedit.nscd: true\n");
    }

    // Runs "edit" or "restore" in a process whose `number`th system call of that name meets the
    // fault. Returns whether it came so far.
    static bool runWithFault(const std::string& action, const std::string& call,
                             const std::string& fault, int number) {
        outputOf(
            VS("ASAN_OPTIONS=detect_leaks=0 strace -o /tmp/trace -e trace=%s "
               "-e inject=%s:%s:when=%d $BUILD/tests/edit_host %s 2>&1; true",
               call.c_str(), call.c_str(), fault.c_str(), number, action.c_str()));
        const std::string trace = readFile("/tmp/trace");
        return containsNoCase(trace, "INJECTED") || containsNoCase(trace, "killed");
    }
};

TEST_F(AutoEdit, ComesBackByteForByte) {
    const std::string original = listFiles(),
                      krb5Conf = outputOf("touch /etc/krb5.conf; cat /etc/krb5.conf");
    applyConfig();
    const std::string edited = listFiles();
    applyConfig();
    EXPECT_EQ(listFiles(), edited);
    expectWorkingLogins();
    EXPECT_EQ(whoGetsIn("other"), "ann:ann's root:secret ");
    for (const std::string name : {"common-account", "common-session", "su", "ftp", "vsftpd"})
        EXPECT_THAT(readFile("/etc/pam.d/" + name), HasSubstr(PAM_MODULE_PATH)) << name;
    EXPECT_THAT(readFile("/etc/nsswitch.conf"), HasSubstr("passwd: velmorix "));
    EXPECT_EQ(outputOf("diff /etc/nscd.conf.pre_vxq /etc/nscd.conf | grep '^>'"),
              "> \tenable-cache\t\tpasswd\t\tno\n> \tenable-cache\t\tgroup\t\tno\n");

    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(restoreConfig(), 0);
        EXPECT_EQ(listFiles(), original);
        EXPECT_EQ(readFile("/etc/krb5.conf"), krb5Conf);
    }
}

TEST_F(AutoEdit, LeavesAWorkingHostAfterAFaultAtAnyStep) {
    const std::string original = listFiles();
    const std::pair<std::string, std::string> faults[] = {{"write", "error=ENOSPC"},
                                                          {"symlink", "error=EIO"},
                                                          {"rename", "signal=KILL"},
                                                          {"renameat", "error=EIO"},
                                                          {"renameat", "signal=KILL"}};
    for (const std::string action : {"edit", "restore"}) {
        for (const auto& [call, fault] : faults) {
            int number = 1;
            for (;; ++number) {
                SCOPED_TRACE(action + " " + call + " " + fault + " " + std::to_string(number));
                reset();
                if (action == "restore") applyConfig();
                if (!runWithFault(action, call, fault, number)) break;
                expectWorkingLogins();
                EXPECT_EQ(restoreConfig(), 0);
                if (fault == "signal=KILL")
                    outputOf("find /etc/pam.* /etc/ns* -name '*.temp.*' -delete");
                ASSERT_EQ(listFiles(), original);
            }
            EXPECT_GT(number, 3) << action << " " << call;
        }
    }
}

TEST_F(AutoEdit, KeepsWhatOthersHaveChangedMeanwhile) {
    applyConfig();
    outputOf(
        "echo '# by hand' | tee -a /etc/pam.d/common-auth /etc/pam.d/su /etc/nsswitch.conf;"
        "echo '# by a tool' >>/etc/pam.shared/common-account; rm /etc/pam.d/su.pre_vxq");
    writeFile("/etc/krb5.conf.pre_vxq", "first\n");
    EXPECT_EQ(restoreConfig(), 0);
    for (const char* path : {"/etc/pam.d/common-auth", "/etc/pam.d/su", "/etc/nsswitch.conf",
                             "/etc/pam.d/common-account"})
        EXPECT_THAT(readFile(path), testing::AllOf(HasSubstr("# by "), Not(HasSubstr("velmorix"))));
    EXPECT_EQ(readFile("/etc/krb5.conf"), "first\n");
}

TEST_F(AutoEdit, RestoresTheKrb5ConfThatTheAgentWrites) {
    Props().setProperty("quorad.krb5.conf.file", "/tmp/krb5.conf");
    writeFile("/tmp/krb5.conf", "# before the join\n");
    updateKrb5Conf({.hostName = "host1.corp.test", .domain = "corp.test"});
    const std::string edited = readFile("/tmp/krb5.conf");
    EXPECT_THAT(edited, HasSubstr("CORP.TEST"));
    writeFile("/tmp/krb5.conf", edited + "# by hand\n");
    EXPECT_EQ(restoreConfig(), 0);
    EXPECT_EQ(readFile("/tmp/krb5.conf"), "# before the join\n");
    EXPECT_EQ(readFile("/tmp/krb5.conf.1"), edited + "# by hand\n");
    Props().deleteProperty("quorad.krb5.conf.file");
}

TEST_F(AutoEdit, KnowsOtherLayouts) {
    const std::string stack = "auth required pam_unix.so\n";
    outputOf("rm /etc/pam.d/*");
    for (const std::string name : {"login", "useradd"}) writeFile("/etc/pam.d/" + name, stack);
    applyConfig();
    EXPECT_THAT(readFile("/etc/pam.d/login"), HasSubstr(PAM_MODULE_PATH));
    EXPECT_EQ(readFile("/etc/pam.d/useradd"), stack);
    EXPECT_EQ(restoreConfig(), 0);

    writeFile("/etc/pam.d/system-auth", stack);
    writeFile("/etc/pam.d/ftp", "auth include system-auth\n");
    applyConfig();
    EXPECT_EQ(GetSymLinkPath("/etc/pam.d/system-auth"), "/etc/pam.d/system-auth-ac.vxq");
    EXPECT_EQ(outputOf("cd /etc/pam.d; grep -l velmorix *"), "system-auth\nsystem-auth-ac.vxq\n");
    EXPECT_EQ(restoreConfig(), 0);
    EXPECT_EQ(outputOf("ls /etc/pam.d"), "ftp\nlogin\nsystem-auth\nsystem-auth-ac\nuseradd\n");
    EXPECT_EQ(readFile("/etc/pam.d/system-auth"), stack);
}

TEST_F(AutoEdit, RunsTheScriptsByDefault) {
    Props().loadText("autoedit.via.binary: false\nquorad.autoedit.nss.xmaps: rpc\n");
    EXPECT_THROW(applyConfig(), SystemException);
    outputOf(
        "for name in autoedit_default_nss autoedit_default_nscd autoedit_default_pam "
        "autoedit_default_slapd restore_default_pam; do "
        "cp $SOURCE/partners/standins/edit_script.sh /opt/velmora/scripts/$name; done");
    applyConfig();
    EXPECT_EQ(restoreConfig(), 0);
    EXPECT_EQ(readFile("/tmp/autoedit_default_nss.calls"),
              "/opt/velmora/scripts 0077 <--lib_name> <velmorix> <--nss_xmaps> <rpc> "
              "<--netgroup_reaction> <[NOTFOUND=return] > <--cfg_file> </etc/nsswitch.conf>\n"
              "/opt/velmora/scripts 0077 <--do_revert> <--cfg_file> </etc/nsswitch.conf>\n");
    EXPECT_EQ(ConfigUpdater::instance().updateConfig("slapd.conf"), 0);
    EXPECT_EQ(ConfigUpdater::instance().updateConfig("krb5.conf"), -1);

    outputOf("touch /tmp/autoedit_default_nss.fails; rm /tmp/*.calls");
    EXPECT_THROW(applyConfig(), SystemException);
    EXPECT_THAT(readFile("/tmp/autoedit_default_pam.calls"), HasSubstr("<useradd,shadow>"));
    EXPECT_EQ(restoreConfig(), 256);
}

TEST_F(AutoEdit, RunsAnUpdateOnceForAllWhoWaitUnlessItFails) {
    const std::string script = "/opt/velmora/scripts/autoedit_default_slapd";
    const auto update = [] { return ConfigUpdater::instance().updateConfig("slapd.conf"); };
    for (const int exitCode : {0, 1}) {
        outputOf("rm -f /tmp/slapd.*");
        writeFile(script,
                  VS("#!/bin/sh\necho >>/tmp/slapd.calls\n"
                     "until test -e /tmp/slapd.go; do sleep 0.02; done; exit %d\n",
                     exitCode),
                  0755);
        const CapturedLog log("DEBUG");
        auto first = std::async(std::launch::async, update);
        auto second = std::async(std::launch::async, update);
        while (!containsNoCase(log.text(), "waiting.")) std::this_thread::yield();
        writeFile("/tmp/slapd.go", "");
        EXPECT_EQ(first.get() != 0, exitCode != 0);
        EXPECT_EQ(second.get() != 0, exitCode != 0);
        EXPECT_EQ(readFile("/tmp/slapd.calls").size(), exitCode ? 2u : 1u);
    }
}

TEST(LdapConfig, GetsItsBlockAndABackup) {
    const std::string block =
        "BASE    DC=corp\nURI     ldap://\nSASL_MACHINE_CCACHE    FILE:/etc/krb5.ccache\n"
        "SASL_MACHINE_KEYTAB    /etc/krb5.keytab\n";
    updateLDAPConfig("DC=corp", "/tmp/ldap.conf");
    updateLDAPConfig("DC=corp", "/tmp/ldap.conf");
    EXPECT_EQ(readFile("/tmp/ldap.conf"), block + block);
    EXPECT_EQ(readFile("/tmp/ldap.conf.pre_vxq"), block);
    EXPECT_EQ(outputOf("stat -c %a /tmp/ldap.conf*"), "644\n644\n");
}

TEST(Processes, AreFoundByTheirCommand) {
    outputOf("cp /bin/sleep /tmp/edit-sleeper");
    EXPECT_EQ(findProcessId("edit-sleeper"), 0);
    const TestDaemon sleeper({"/tmp/edit-sleeper", "600"});
    // The name changes a moment after the program is known to have started.
    while (findProcessId("edit-sleeper") == 0) {
    }
    EXPECT_EQ(findProcessId("edit-sleep"), 0);
}

}  // namespace
}  // namespace zorv
