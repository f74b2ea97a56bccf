#include "base/host/pam_layout.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/test_log.h"
#include "base/host/test_logins.h"

namespace zorv {
namespace {

using testing::HasSubstr;

// Shell commands that arrange /etc/pam.d as a distribution does. Each has a service "door".
const std::string DEBIAN = R"(
cp -a /tmp/debian/* .
echo '@include common-auth
@include common-account' >door
)";
const std::string RED_HAT = R"(
cat >system-auth-ac <<END
auth        required      pam_env.so
auth        required      pam_faildelay.so delay=2000000
auth        sufficient    pam_unix.so nullok try_first_pass
auth        requisite     pam_succeed_if.so uid >= 1000 quiet_success
auth        required      pam_deny.so

account     required      pam_unix.so
account     sufficient    pam_localuser.so
account     sufficient    pam_succeed_if.so uid < 1000 quiet
account     required      pam_permit.so

password    sufficient    pam_unix.so sha512 shadow nullok try_first_pass use_authtok
password    required      pam_deny.so

session     optional      pam_keyinit.so revoke
-session     optional      pam_systemd.so
session     [success=1 default=ignore] pam_succeed_if.so service in crond quiet use_uid
session     required      pam_unix.so
END
cp system-auth-ac password-auth-ac
ln -s system-auth-ac system-auth
ln -s password-auth-ac password-auth
echo 'auth       substack     system-auth
account    include      system-auth' >door
)";
const std::string AUTHSELECT = R"(
mkdir -p ../authselect
cat >../authselect/system-auth <<END
auth        required                                     pam_env.so
auth        required                                     pam_faildelay.so delay=2000000
auth        [default=1 ignore=ignore success=ok]         pam_usertype.so isregular
auth        [default=1 ignore=ignore success=ok]         pam_localuser.so
auth        sufficient                                   pam_unix.so nullok
auth        [default=1 ignore=ignore success=ok]         pam_usertype.so isregular
auth        sufficient                                   pam_sss.so forward_pass
auth        required                                     pam_deny.so

account     required                                     pam_unix.so
account     sufficient                                   pam_localuser.so
account     sufficient                                   pam_usertype.so issystem
account     required                                     pam_permit.so
END
ln -s /etc/authselect/system-auth system-auth
echo 'auth       substack     system-auth
account    include      system-auth' >door
)";
const std::string SUSE = R"(
echo 'auth    required        pam_env.so
auth    optional        pam_gnome_keyring.so
auth    required        pam_unix.so     try_first_pass' >common-auth-pc
echo 'account required        pam_unix.so     try_first_pass' >common-account-pc
echo 'password        required        pam_unix.so     nullok try_first_pass' >common-password-pc
echo 'session optional        pam_systemd.so
session required        pam_unix.so     try_first_pass' >common-session-pc
for stack in auth account password session; do ln -s common-$stack-pc common-$stack; done
echo 'auth     requisite      pam_nologin.so
auth     include        common-auth
account  include        common-account' >door
)";

std::string insertFirst(const std::string& file, const std::string& rules) {
    return "\n(echo '" + rules + "'; cat " + file + ") >new; cat new >" + file + "; rm new\n";
}
std::string append(const std::string& file, const std::string& rules) {
    return "\necho '" + rules + "' >>" + file + "\n";
}

// Puts a rule between pam_unix and pam_deny in Debian's common-auth.
std::string insertBeforeRefusal(const std::string& rule) {
    return "\nsed -i 's/success=1/success=2/; /pam_deny/i " + rule + "' common-auth\n";
}

const std::string MODULE = PAM_MODULE_PATH;
constexpr char ROOT[] = "root:secret ";
constexpr char ROOT_AND_ANN[] = "ann:ann's root:secret ";

struct Case {
    const char* name;
    std::string layout;
    // What the administrator changes while the host is joined.
    std::string change = "";
    // Whether that removes the agent's lines, which the next join then brings back.
    bool changeUndoesJoin = false;
    // The files that can't be edited.
    std::string refusedByJoin = "", refusedByLeave = "";
    // Who gets in.
    std::string before = ROOT, joined = ROOT_AND_ANN, left = ROOT;
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class PamLayouts : public testing::TestWithParam<Case> {
protected:
    static void SetUpTestSuite() {
        prepareLogins();
        outputOf(
            "cp -a /etc/pam.d /tmp/debian; printf 'root\\nann\\n' >/tmp/root-and-ann;"
            "echo root >/tmp/root; echo daemon >/tmp/daemon; echo ann >/tmp/ann;"
            "echo somebody >/tmp/somebody;"
            "cp $(find /lib/*/security -name pam_listfile.so) /tmp/pam_ldap.so");
    }

    static void inDirectory(const std::string& commands) {
        outputOf("set -e; cd /etc/pam.d; " + commands);
    }
    // Without the files that Red Hat's links lead to.
    static std::string contents() {
        return outputOf(
            "cd /etc/pam.d; for f in $(ls | grep -Ev 'vxq|-ac$'); do echo \"# $f\"; cat $f; done");
    }
    static std::string errorOfJoin() {
        try {
            editPamFiles();
            return "";
        } catch (const SystemException& e) {
            return e.what();
        }
    }
};

TEST_P(PamLayouts, LetInTheRightUsers) {
    const Case& c = GetParam();
    outputOf("rm -rf /etc/pam.d/* /etc/authselect");
    inDirectory(c.layout);
    const std::string original = contents();
    EXPECT_EQ(whoGetsIn("door"), c.before);

    const std::string refusal = c.refusedByJoin.empty() ? "" : "Cannot edit " + c.refusedByJoin;
    EXPECT_EQ(errorOfJoin(), refusal);
    EXPECT_EQ(whoGetsIn("door"), c.joined) << contents();
    if (!refusal.empty()) {
        EXPECT_THAT(original, HasSubstr(readFile(c.refusedByJoin)));
    }

    if (!c.change.empty()) {
        inDirectory(c.change);
        EXPECT_EQ(whoGetsIn("door"), c.changeUndoesJoin ? c.left : c.joined) << contents();
    }
    const std::string joined = contents();
    EXPECT_EQ(errorOfJoin(), refusal);
    if (c.changeUndoesJoin)
        EXPECT_EQ(whoGetsIn("door"), c.joined) << contents();
    else
        EXPECT_EQ(contents(), joined);

    const CapturedLog log("ERROR");
    if (c.refusedByLeave.empty()) {
        EXPECT_EQ(restorePamFiles(), 0) << log.text();
        EXPECT_EQ(outputOf("cat /etc/pam.d/* | grep velmorix; true"), "");
        if (c.change.empty() && c.before != ROOT_AND_ANN) {
            EXPECT_EQ(contents(), original);
        }
    } else {
        const std::string kept = readFile(c.refusedByLeave);
        EXPECT_NE(restorePamFiles(), 0);
        EXPECT_THAT(log.text(), HasSubstr("Cannot restore " + c.refusedByLeave));
        EXPECT_EQ(readFile(c.refusedByLeave), kept);
    }
    EXPECT_EQ(whoGetsIn("door"), c.left) << contents();
}

const std::string LIST = "pam_listfile.so onerr=fail item=user sense=allow file=/tmp/";
const std::string SKIP_AGENT = "auth [success=2 default=ignore] pam_localuser.so";

INSTANTIATE_TEST_SUITE_P(
    , PamLayouts,
    testing::Values(
        Case{.name = "Debian", .layout = DEBIAN}, Case{.name = "RedHat", .layout = RED_HAT},
        Case{.name = "RedHatWithRegularFiles",
             .layout = RED_HAT + "rm system-auth password-auth;"
                                 "mv system-auth-ac system-auth; rm password-auth-ac"},
        Case{.name = "RedHatWithLocalStack",
             .layout = RED_HAT + "rm system-auth; for stack in auth account password session; do "
                                 "echo $stack include system-auth-ac; done >system-auth"},
        Case{.name = "Authselect", .layout = AUTHSELECT},
        Case{.name = "FileWrittenAnewThroughItsLink",
             .layout = AUTHSELECT,
             .change = "cp ../authselect/system-auth system-auth",
             .changeUndoesJoin = true},
        Case{.name = "Suse", .layout = SUSE},
        Case{.name = "NoCommonStack",
             .layout = "echo 'auth required pam_unix.so\naccount required pam_permit.so' >door"},

        // Modules that stay ahead of the agent.
        Case{.name = "DebianWithPamMount",
             .layout = DEBIAN + append("common-auth", "auth optional pam_mount.so")},
        Case{.name = "DebianWithPamMountBeforeTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so")},
        Case{.name = "DebianWithPamMountBeforeARequiredRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       "sed -i 's/requisite\\(.*pam_deny\\)/required\\1/' common-auth\n"},
        Case{.name = "DebianWithPamMountAndLinesDeletedByHand",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       "sed -i /pam_cap/d common-auth\n",
             .change = "sed -i /velmorix/d common-auth",
             .changeUndoesJoin = true},
        Case{.name = "DebianWithPamMountOfAPackage",
             .layout = DEBIAN +
                       "printf 'Name: Mount\nDefault: yes\nPriority: 128\nAuth-Type: Primary\n"
                       "Auth:\n\toptional\tpam_mount.so\n' >/usr/share/pam-configs/primary;"
                       "DEBIAN_FRONTEND=noninteractive pam-auth-update --package;"
                       "grep -B1 pam_deny common-auth",
             .change = "DEBIAN_FRONTEND=noninteractive pam-auth-update --package --remove primary;"
                       "rm /usr/share/pam-configs/primary; ! grep pam_mount common-auth"},
        Case{.name = "DebianWithPamMountAndPamFaillock",
             .layout = DEBIAN +
                       insertBeforeRefusal("auth optional pam_mount.so\\nauth [default=die] "
                                           "pam_faillock.so authfail") +
                       "sed -i s/success=2/success=3/ common-auth\n"},
        // The jump of pam_unix is then too long by one rule. Without the rule that is appended
        // here, nobody could log in any more, root included: docs/agent.md warns of that.
        Case{.name = "DebianWithListBeforeTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth required " + LIST + "root-and-ann") +
                       "sed -i /pam_cap/d common-auth" +
                       append("common-auth", "auth optional pam_permit.so"),
             .change = "sed -i /velmorix/d common-auth",
             .changeUndoesJoin = true},
        Case{.name = "DebianWithListOfOthersBeforeTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth required " + LIST + "somebody"),
             .joined = ROOT},
        // pam_wheel doesn't know ann here, since only the agent does.
        Case{.name = "DebianWithPamWheelBeforeTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth [user_unknown=die default=ignore] "
                                                    "pam_wheel.so use_uid group=adm"),
             .joined = ROOT},
        Case{.name = "DebianWithGateBehindPamUnix",
             .layout = DEBIAN +
                       insertBeforeRefusal("auth [success=1 default=ignore] " + LIST + "ann")},
        Case{.name = "DebianWithPamFprintdAndPamMount",
             .layout = DEBIAN +
                       insertBeforeRefusal("auth [success=1 default=ignore] pam_fprintd.so") +
                       append("common-auth", "auth optional pam_mount.so")},
        // The first rule leads ann past pam_deny to the list, and then to the agent.
        Case{.name = "DebianWithWayPastTheRefusalAndList",
             .layout = DEBIAN +
                       insertBeforeRefusal(
                           "auth [success=1 default=ignore] pam_succeed_if.so quiet user = ann") +
                       append("common-auth", "auth required " + LIST + "root-and-ann")},
        // The list doesn't spare ann her password.
        Case{.name = "DebianWithGateBehindPamUnixAndPamMount",
             .layout = DEBIAN +
                       insertBeforeRefusal("auth [success=2 default=ignore] " + LIST +
                                           "ann\\nauth [success=1 default=ignore] pam_sss.so") +
                       "sed -i '/pam_unix/s/success=2/success=3/' common-auth" +
                       append("common-auth", "auth optional pam_mount.so")},
        // As if the LDAP server knew ann too. The agent must be asked about her.
        Case{.name = "DebianWithPamLdapAndPamMount",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       insertFirst("common-auth",
                                   "auth [success=3 default=ignore] /tmp/pam_ldap.so onerr=fail "
                                   "item=user sense=allow file=/tmp/ann")},
        // As if ann had a smart card: pam_ldap admits her without a password.
        Case{.name = "DebianWithPamMountBehindPamLdap",
             .layout = DEBIAN +
                       insertFirst("common-auth",
                                   "auth [success=3 default=ignore] /tmp/pam_ldap.so onerr=fail "
                                   "item=user sense=allow file=/tmp/ann\n"
                                   "auth optional pam_mount.so"),
             .joined = "ann:ann's ann:wrong root:secret "},
        // The administrator's rule behind pam_mount refuses her.
        Case{.name = "DebianWithSecondFactorBehindPamMount",
             .layout = DEBIAN +
                       insertFirst("common-auth",
                                   "auth [success=4 default=ignore] /tmp/pam_ldap.so onerr=fail "
                                   "item=user sense=allow file=/tmp/somebody\n"
                                   "auth optional pam_mount.so\n"
                                   "auth required pam_succeed_if.so quiet user = root"),
             .joined = ROOT},
        Case{.name = "DebianWithAnotherFileBehindTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       "echo 'auth optional pam_cap.so' >extra; sed -i '/pam_deny/a @include "
                       "extra' common-auth\n"},
        // The directory users' own branch begins with the administrator's rule.
        Case{.name = "DebianWithBranchForDirectoryUsers",
             .layout =
                 DEBIAN +
                 "\nsed -i 's/success=1/success=5/; /pam_deny/a auth required pam_succeed_if.so "
                 "quiet user = root\\nauth [success=1 default=ignore] /tmp/pam_ldap.so onerr=fail "
                 "item=user sense=allow file=/tmp/somebody\\nauth requisite pam_deny.so' "
                 "common-auth; sed -i '0,/pam_deny/s/.*pam_deny/auth optional pam_mount.so\\n&/' "
                 "common-auth\n" +
                 insertFirst("common-auth",
                             "auth [success=3 default=ignore] pam_succeed_if.so quiet user = ann"),
             .joined = ROOT},
        Case{.name = "DebianWithPamLdapPastAnotherFile",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so\\n@include extra") +
                       "\nsed -i 's/success=2/success=5/' common-auth; for i in 1 2 3; do echo "
                       "'auth optional pam_cap.so'; done >extra" +
                       insertFirst("common-auth",
                                   "auth [success=6 default=ignore] /tmp/pam_ldap.so onerr=fail "
                                   "item=user sense=allow file=/tmp/somebody")},
        Case{.name = "DebianWithGateThatLeadsToTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       insertFirst("common-auth",
                                   "auth [success=ignore default=1] " + LIST + "root"),
             .joined = ROOT},
        Case{.name = "DebianWithGatePastAnEmptyFile",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       insertFirst("common-auth", "auth [success=2 default=ignore] " + LIST +
                                                      "ann\n@include extra") +
                       "touch extra\n",
             .joined = ROOT},
        Case{.name = "ServiceThatLeadsToTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       insertFirst("door", "auth [success=ignore default=2] " + LIST + "root"),
             .joined = ROOT},
        Case{.name = "VendorServiceThatLeadsToTheRefusal",
             .layout = DEBIAN + insertBeforeRefusal("auth optional pam_mount.so") +
                       insertFirst("door", "auth [success=ignore default=2] " + LIST + "root") +
                       "mkdir -p /usr/lib/pam.d; mv door /usr/lib/pam.d/\n",
             .joined = ROOT},
        Case{.name = "ServiceWithGateInAnotherDirectory",
             .layout = DEBIAN + insertBeforeRefusal("auth required " + LIST + "root-and-ann") +
                       insertFirst("door", "@include site/gate") + "mkdir site" +
                       append("site/gate", "auth [success=ignore default=2] " + LIST + "root"),
             .joined = ROOT},
        Case{
            .name = "ServiceWithStackInAnotherDirectory",
            .layout = DEBIAN + insertBeforeRefusal("auth required " + LIST + "root-and-ann") +
                      "mkdir site; sed -i 's/@include common-auth/auth substack site\\/login/' "
                      "door; echo '@include common-auth' >site/login" +
                      insertFirst("site/login", "auth [success=ignore default=2] " + LIST + "root"),
            .joined = ROOT},
        Case{.name = "ServiceWithJumpPastAnotherDirectory",
             .layout = DEBIAN + insertBeforeRefusal("auth required " + LIST + "root-and-ann") +
                       insertFirst("door", "auth [success=3 default=ignore] " + LIST +
                                               "root\n@include site/extra") +
                       "mkdir site; for i in 1 2 3; do echo 'auth optional pam_cap.so'; done "
                       ">site/extra",
             .joined = ROOT},
        Case{.name = "SuseWithPamMount",
             .layout = SUSE + append("common-auth", "auth optional pam_mount.so")},
        Case{.name = "DebianWithListAtTheEnd",
             .layout = DEBIAN + append("common-auth", "auth required " + LIST + "root-and-ann"),
             .refusedByJoin = "/etc/pam.d/common-auth",
             .joined = ROOT},
        Case{.name = "RedHatWithListAtTheEnd",
             .layout = RED_HAT + append("system-auth", "auth required " + LIST + "root")},
        // pam_usertype leads ann to the refusal, but only past the host's own modules.
        Case{.name = "AuthselectWithUsersWhoSkipPamSss",
             .layout = AUTHSELECT + "sed -i '/nullok/{n; s/default=1/default=2/}; /pam_deny/i auth "
                                    "optional pam_mount.so' ../authselect/system-auth\n"},
        Case{.name = "RedHatWithPamMountForDirectoryUsers",
             .layout = RED_HAT +
                       "sed -i 's|^auth *sufficient.*|auth [default=1 success=ok] pam_localuser.so"
                       "\\nauth [success=done ignore=ignore default=die] pam_unix.so nullok|; "
                       "/^auth.*pam_deny/i auth optional pam_mount.so' system-auth-ac\n"},
        Case{.name = "DebianWithUsersWithoutPassword",
             .layout = DEBIAN + insertFirst("common-auth",
                                            "auth [success=2 default=ignore] " + LIST + "daemon"),
             .before = "daemon:wrong root:secret ",
             .joined = "ann:ann's daemon:wrong root:secret ",
             .left = "daemon:wrong root:secret "},
        Case{.name = "DebianWithGate",
             .layout = DEBIAN +
                       insertFirst("common-auth", "auth [success=1 default=ignore] " + LIST +
                                                      "root-and-ann\nauth requisite pam_deny.so")},
        Case{.name = "DebianWithGateForRoot",
             .layout = DEBIAN +
                       insertFirst("common-auth", "auth [success=1 default=ignore] " + LIST +
                                                      "root\nauth requisite pam_deny.so"),
             .joined = ROOT},
        Case{.name = "ServiceThatJumpsIntoTheStack",
             .layout = DEBIAN +
                       insertFirst("door", "auth [success=2 default=ignore] " + LIST + "daemon"),
             .refusedByJoin = "/etc/pam.d/common-auth",
             .before = "daemon:wrong root:secret ",
             .joined = "daemon:wrong root:secret ",
             .left = "daemon:wrong root:secret "},

        // Changes while the host is joined.
        Case{.name = "LocalUsersSkipTheAgent",
             .layout = DEBIAN,
             .change = insertFirst("common-auth", SKIP_AGENT)},
        Case{.name = "AgentHasTheLastWordOnItsUsers",
             .layout = DEBIAN,
             .change = "sed -i 's/^auth *sufficient/auth [success=done user_unknown=ignore "
                       "default=die]/' common-auth"},
        Case{.name = "LocalUsersOfAServiceSkipTheAgent",
             .layout = DEBIAN,
             .change = insertFirst("door", SKIP_AGENT),
             .refusedByLeave = "/etc/pam.d/common-auth"},
        Case{.name = "RulesForXrdo",
             .layout = DEBIAN,
             .change = insertFirst("door",
                                   "auth [success=ignore default=1] pam_succeed_if.so service = "
                                   "xrdo\nauth requisite pam_succeed_if.so user ingroup adm")},
        Case{.name = "PackageWithPamMount",
             .layout = DEBIAN,
             .change = "printf 'Name: Mount\nDefault: yes\nPriority: 128\nAuth-Type: Additional\n"
                       "Auth:\n\toptional\tpam_mount.so\n' >/usr/share/pam-configs/mount;"
                       "DEBIAN_FRONTEND=noninteractive pam-auth-update --package;"
                       "grep pam_mount common-auth"},
        Case{
            .name = "SedOnTheLink", .layout = RED_HAT, .change = "sed -i 's/nullok//' system-auth"},

        // The administrator has entered the agent's module.
        Case{.name = "ProfileOfTheAgent",
             .layout = DEBIAN +
                       "sed -i '/pam_cap/d; s/success=1/success=2/; /pam_deny/i "
                       "auth [success=1 default=ignore] " +
                       MODULE + "' common-auth; sed -i '1i account sufficient " + MODULE +
                       "' common-account",
             .before = ROOT_AND_ANN},
        Case{.name = "AgentThatRefusesOthers",
             .layout = "echo 'auth required " + LIST +
                       "root-and-ann\nauth sufficient pam_unix.so\nauth required " + MODULE +
                       " use_first_pass\naccount required pam_permit.so' >door",
             .refusedByLeave = "/etc/pam.d/door",
             .before = ROOT_AND_ANN,
             .left = ROOT_AND_ANN}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace zorv
