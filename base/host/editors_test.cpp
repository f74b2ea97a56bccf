#include <gtest/gtest.h>

#include <regex>

#include "base/dns/test_daemon.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/host/nss_config.h"
#include "base/host/pam_config.h"

namespace zorv {
namespace {

// The agent's lines as "#" and as "auth sufficient * deny", with "|" between all lines.
std::string abridged(const Lines& lines) {
    std::string text = joinStrings(lines, "|");
    text = std::regex_replace(text, std::regex("# lines inserted by Velmora[^|]*"), "#");
    text = std::regex_replace(text, std::regex(PAM_MODULE_PATH), "*");
    return std::regex_replace(text, std::regex(" +"), " ");
}

TEST(PamEditor, AddsTheLinesOfEachKindOnce) {
    const std::string account = "account sufficient *|account requisite * deny";
    const std::string password = "password sufficient * try_first_pass|password requisite * deny";
    const std::string others = account + "|session required * homedir|" + password;
    const std::string local = "auth required pam_unix.so";
    const std::string rootok = "auth sufficient /lib/security/pam_rootok.so";
    const std::string gate = "auth sufficient * enable_xrpamgate", deny = "auth requisite * deny";
    using enum PamFileKind;
    const struct {
        PamFileKind kind;
        Lines before;
        std::string after;
    } cases[] = {
        {commonAuth, {local}, "#|auth sufficient *|" + deny + "|" + local},
        {commonAuth,
         {"#" + rootok, "auth x pam_rootokay.so"},
         "#|auth sufficient *|" + deny + "|#" + rootok + "|auth x pam_rootokay.so"},
        {commonAccount, {}, "#|" + account},
        {commonSession, {}, "#|session required * homedir"},
        {commonPassword, {}, "#|" + password},
        {service,
         {rootok, local},
         "#|" + others + "|" + rootok + "|#|auth sufficient * try_first_pass|" + deny + "|" +
             local},
        {commonAuth,
         {"auth [success=1 default=ignore] pam_listfile.so", "# x", "auth requisite pam_deny.so",
          local},
         "#|auth [success=1 default=ignore] pam_listfile.so|# x|auth requisite pam_deny.so|#|"
         "auth sufficient * try_first_pass|" +
             deny + "|" + local},
        {commonAuth,
         {"auth [success=3 default=ignore] pam_unix.so", "auth x pam_wheel.so",
          "auth [default=die] pam_faillock.so authfail", "auth requisite pam_deny.so"},
         "#|auth [success=3 default=ignore] pam_unix.so|auth x pam_wheel.so|"
         "auth [default=die] pam_faillock.so authfail|auth requisite pam_deny.so|#|"
         "auth sufficient * try_first_pass|" +
             deny},
        {commonAuth,
         {"auth [success=3 default=ignore] pam_unix.so", "auth x pam_wheel.so",
          "auth required pam_faillock.so authfail", "auth requisite pam_deny.so"},
         "#|auth [success=3 default=ignore] pam_unix.so|auth x pam_wheel.so|"
         "auth required pam_faillock.so authfail|auth requisite pam_deny.so|#|"
         "auth sufficient * try_first_pass|" +
             deny},
        // pam_unix leads directory users who are known to the host as well past pam_wheel.
        {commonAuth,
         {"auth [success=2 user_unknown=ignore default=1] pam_unix.so", "auth x pam_wheel.so",
          "auth requisite pam_deny.so"},
         "#|auth [success=2 user_unknown=ignore default=1] pam_unix.so|auth x pam_wheel.so|"
         "auth requisite pam_deny.so|#|auth sufficient * try_first_pass|" +
             deny},
        {commonAuth,
         {"auth [success=2 authinfo_unavail=1 default=ignore] pam_unix.so", "auth x pam_wheel.so",
          "auth requisite pam_deny.so"},
         "#|auth [success=2 authinfo_unavail=1 default=ignore] pam_unix.so|auth x pam_wheel.so|"
         "auth requisite pam_deny.so|#|auth sufficient * try_first_pass|" +
             deny},
        {commonAuth,
         {"auth [success=2 maxtries=1 default=ignore] pam_unix.so", "auth x pam_wheel.so",
          "auth requisite pam_deny.so"},
         "#|auth [success=2 maxtries=1 default=ignore] pam_unix.so|auth x pam_wheel.so|"
         "auth requisite pam_deny.so|#|auth sufficient * try_first_pass|" +
             deny},
        {suBesideCommonStack,
         {"auth [success=2] a", rootok, "account a", "auth [default=1] b", "auth c d n=9", local},
         "auth [success=2] a|" + rootok + "|account a|auth [default=1] b|auth c d n=9|#|" + gate +
             "|" + local},
        {suBesideCommonStack,
         {"auth required pam_listfile.so \\", "# x", " item=user \\ ", " sense=deny", local},
         "auth required pam_listfile.so \\|# x| item=user \\ | sense=deny|#|" + gate + "|" + local},
        {rsh, {rootok}, "#|" + others + "|" + rootok},
        {su, {rootok}, "#|" + others + "|" + rootok + "|#|" + gate + "|" + deny},
        {suBesideCommonStack, {local}, "#|" + gate + "|" + local},
        {suBesideCommonStack,
         {"account a", "session b", "password c", rootok},
         "account a|session b|password c|" + rootok + "|#|" + gate},
    };
    for (const auto& c : cases) {
        const Lines edited = ProcessPAM_D_File(c.before, c.kind);
        EXPECT_EQ(abridged(edited), c.after);
        EXPECT_EQ(ProcessPAM_D_File(edited, c.kind), edited) << c.after;
        EXPECT_EQ(restorePAMFile(edited, c.before), c.before) << c.after;
    }
    EXPECT_EQ(ProcessPAM_D_File({}, commonSession).back(),
              "session    required       " + std::string(PAM_MODULE_PATH) + " homedir");
}

TEST(PamEditor, KeepsTheAgentOutOfRemoteShellsInPamConf) {
    const Lines plain = {"login auth required pam_unix.so"};
    EXPECT_EQ(ProcessPAMFile(plain), plain);
    EXPECT_EQ(abridged(ProcessPAMFile({"rsh auth x pam_velmorix.so", "login x pam_velmorix.so"})),
              "#|#rsh auth x pam_velmorix.so|login x pam_velmorix.so");
}

TEST(NssEditor, AddsAndRemovesTheService) {
    Props().loadText(
        "quorad.autoedit.nss.xmaps: netgroup,hosts,rpc,ethers\n"
        "quorad.autoedit.nss.rpc.reaction: [UNAVAIL=return] extra\n"
        "quorad.autoedit.nss.ethers.reaction: [UNAVAIL=return\n");
    const std::pair<std::string, std::string> cases[] = {
        {"shadow:     files", "shadow: velmorix      files"},
        {"shadow: files velmorixd # velmorix", "shadow: velmorix  files velmorixd # velmorix"},
        {" netgroup:  nis # a: b", " netgroup: velmorix [NOTFOUND=return]   nis # a: b"},
        {"rpc:\tdb", "rpc: velmorix [UNAVAIL=return] \tdb"},
        {"ethers: db", "ethers: velmorix  db"},
        {"services: db", "services: db"},
        {"#hosts: dns", "#hosts: dns"},
    };
    for (const auto& [before, after] : cases) {
        EXPECT_EQ(DoNSSConfig({before}),
                  (Lines{after, "passwd: velmorix files", "group: velmorix files"}));
        EXPECT_EQ(restoreNSSFile({after}), Lines{before});
    }
    const Lines configured = {"passwd: files velmorix", "group: velmorix files # local"};
    EXPECT_EQ(DoNSSConfig(configured), configured);
    EXPECT_EQ(restoreNSSFile(configured), (Lines{"passwd: files ", "group: files # local"}));
    const Lines usual = {"initgroups: files", "group: files"};
    const Lines disabled = commentOutNSSLines(usual, "initgroups");
    EXPECT_EQ(disabled,
              (Lines{"#VXQ commented out by velmorix", "#VXQ initgroups: files", "group: files"}));
    EXPECT_EQ(restoreNSSFile(disabled), usual);

    saveSetting("schema", "NULL_AUTO", SettingAccess::open);
    const Lines withoutZone = DoNSSConfig({"netgroup: nis", "hosts: dns"});
    EXPECT_EQ(withoutZone[0] + "|" + withoutZone[1], "netgroup: nis|hosts: velmorix  dns");
}

TEST(NssEditor, AddsTheServiceToEveryLineBehindTheAuditService) {
    const Lines before = {"passwd : files", "group: files", "passwd:\tvelmorta files # x",
                          "group: velmorta [NOTFOUND=return] files", "group: files velmorta"};
    const Lines after = DoNSSConfig(before);
    EXPECT_EQ(after, (Lines{"passwd : velmorix  files", "group: velmorix  files",
                            "passwd:\tvelmorta velmorix  files # x",
                            "group: velmorta [NOTFOUND=return]  velmorix files",
                            "group: velmorix  files velmorta"}));
    EXPECT_EQ(restoreNSSFile(after), before);
}

// The C library rejects the whole file for one wrong reaction, and then knows no user.
TEST(NssEditor, TakesOnlyReactionsThatTheCLibraryKnows) {
    const std::string valid[] = {"[NOTFOUND=continue]", "[ !notfound = Return Unavail=merge ]",
                                 "[SUCCESS=return TRYAGAIN=return]"};
    const std::string invalid[] = {"[NOTFOUND=return,UNAVAIL=return]",
                                   "[NOTFOUND=retrun]",
                                   "[NOTFOUND]",
                                   "[NOTFOUND=]",
                                   "[]",
                                   "[! NOTFOUND=return]",
                                   "[NOTFOUND=return UNAVAIL]",
                                   "[NOTFOUND=[return]"};
    const auto knowsRoot = [](const std::string& reaction) {
        writeFile(NSSWITCH_CONF, "passwd: files\nnetgroup: files " + reaction + " nis\n");
        return outputOf("getent passwd root; true") != "";
    };
    const auto accepted = [](const std::string& reaction) {
        Props().loadText("quorad.autoedit.nss.netgroup.reaction: " + reaction);
        return GetNSSReaction("netgroup");
    };
    for (const std::string& reaction : valid) {
        EXPECT_TRUE(knowsRoot(reaction)) << reaction;
        EXPECT_EQ(accepted(reaction), reaction + " ");
    }
    for (const std::string& reaction : invalid) {
        EXPECT_FALSE(knowsRoot(reaction)) << reaction;
        EXPECT_EQ(accepted(reaction), "") << reaction;
    }
}

TEST(NssEditor, TurnsOffTheCachesOfNscd) {
    EXPECT_EQ(DoNSCDConfig({"\tenable-cache\tpasswd\t\tyes # fast", "enable-cache hosts yes"}),
              (Lines{"\tenable-cache\tpasswd\t\tno # fast", "enable-cache hosts yes",
                     "enable-cache group no"}));
    EXPECT_EQ(DoNSCDConfig({"enable-cache passwd", "enable-cache group "}),
              (Lines{"enable-cache passwd no", "enable-cache group no"}));
}

TEST(NssEditor, FindsTheAuditService) {
    writeFile(NSSWITCH_CONF, "#passwd: velmorta\npasswd: files\ngroup: velmorta\n");
    EXPECT_FALSE(IsSXConfigured(false));
    writeFile(NSSWITCH_CONF, "passwd: velmorta files\n");
    EXPECT_TRUE(IsSXConfigured(true));
    EXPECT_FALSE(IsSXConfiguredInConfigLine("passwd: velmortax"));
}

}  // namespace
}  // namespace zorv
