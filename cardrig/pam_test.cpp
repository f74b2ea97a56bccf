// Judging the PAM files of each release, and switching smart-card logon on and off in them.

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <map>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "cardrig/pam_tables.h"
#include "cardrig/run.h"
#include "cardrig/support.h"

namespace smartcard {
namespace {

using namespace zorv;
using testing::HasSubstr;
namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

TEST(PamLine, ReadsRules) {
    const struct {
        const char *line, *printed;
    } cases[] = {
        {"auth [success=ok default=die]\tpam_x.so a  b=c",
         "auth\t[success=ok default=die]\tpam_x.so\ta b=c "},
        {" -session optional pam_systemd.so\r", "-session\toptional\tpam_systemd.so\t"},
        {"auth requisite pam_if.so uid >= 500 # why", "auth\trequisite\tpam_if.so\tuid >= 500 "},
        {"auth [a=b] pam_x.so [c d]", "auth\t[a=b] pam_x.so [c d]\t\t"},
        {"@include common-auth", "include\tcommon-auth\t\t"},
        {"[", "\t\t\t"},
    };
    for (const auto& c : cases) EXPECT_EQ(PAMLine(c.line).print(), c.printed) << c.line;
    PAMLine line("auth required a.so x y");
    line.apply(PAMLine("auth sufficient b.so y z"));
    EXPECT_EQ(line, PAMLine("auth sufficient b.so x y y z"));
    line.unapply(PAMLine("auth required a.so y"));
    EXPECT_EQ(line, PAMLine("auth required a.so x z"));
}

Files stockFiles(int release) {
    const std::string head = "#%PAM-1.0\n# 100%s generated\n",
                      tail = "\n  # the end\naccount required pam_unix.so\n";
    const std::string withAgent =
        head + "auth required pam_env.so\nauth   sufficient pam_velmorix.so\n" + tail;
    const std::string including = head + "auth include system-auth\n" + tail;
    if (release == 5)
        return {{"gdm", including}, {"system-auth", withAgent}, {"kscreensaver", including}};
    const std::string card =
        release > 7
            ? "auth sufficient pam_sss.so"
            : "auth [success=done ignore=ignore default=die] pam_pkcs11.so " +
                  std::string(release == 6 ? "wait_for_card card_only" : "nodebug wait_for_card");
    return {{"smartcard-auth", head + "auth required pam_env.so\n" + card +
                                   "\n# between\nauth required pam_deny.so\n" + tail},
            {"password-auth", withAgent},
            {"gnome-screensaver", including}};
}

// Rules and comments, without regard to blanks.
std::vector<std::string> meaningOf(const std::string& content) {
    std::vector<std::string> lines;
    for (const std::string& line : splitChar(content, '\n'))
        lines.push_back(joinStrings(tokenize(line, " \t"), " "));
    return lines;
}

class PamFiles : public testing::Test {
protected:
    void SetUp() override {
        fs::create_directories("/usr/lib64/pkcs11");
        fs::create_directories("/opt/velmora/sbin");
        fs::remove("/tmp/script");
        writeFile("/opt/velmora/sbin/rhel_change_smartcard_status.sh", R"(#!/bin/sh
echo "$1 $2" $(grep -lr CARDRIG /etc/pam.d) >>/tmp/script
rm -f /usr/lib64/pkcs11/libvelmorapkcs11.so
[ $1 = disable ] || ln -s "$2" /usr/lib64/pkcs11/libvelmorapkcs11.so)",
                  0755);
        createDataDir();
        saveSetting("domain", "corp.test", SettingAccess::open);
        saveSetting("host", "host1.corp.test", SettingAccess::open);
    }

    static void install(const Files& files) {
        fs::remove_all("/etc/pam.d");
        fs::create_directory("/etc/pam.d");
        for (const auto& [name, content] : files) writeFile("/etc/pam.d/" + name, content, 0640);
    }
    static Files installed() {
        Files files;
        for (const auto& entry : fs::directory_iterator("/etc/pam.d"))
            files[entry.path().filename()] = readFile(entry.path());
        return files;
    }
};

TEST_F(PamFiles, ComeBackAfterBeingEnabledOnEachRelease) {
    for (const int release : {5, 6, 7, 8}) {
        SCOPED_TRACE(release);
        const Files stock = stockFiles(release);
        install(stock);
        EXPECT_EQ(doStatus(release), PamStatus::disabled);
        ASSERT_TRUE(changeStatusWrapper(true, release));
        EXPECT_EQ(doStatus(release), PamStatus::enabled);
        for (const auto& [name, content] : stock) {
            EXPECT_THAT(installed()[name], HasSubstr("\t" + std::string(PAM_MARKER) + "\n"));
            EXPECT_EQ(installed()[name + ".cardrig-bak"], content);
            EXPECT_EQ(fs::status("/etc/pam.d/" + name).permissions(), fs::perms(0640));
        }
        ASSERT_TRUE(changeStatusWrapper(false, release));
        EXPECT_EQ(installed().size(), stock.size());
        for (const auto& [name, content] : stock)
            EXPECT_EQ(meaningOf(installed()[name]), meaningOf(content)) << name;
    }
    EXPECT_THAT(readFile("/tmp/script"),
                testing::EndsWith(
                    "enable /usr/lib64/opensc-pkcs11.so\ndisable /usr/lib64/opensc-pkcs11.so\n"))
        << "the script runs while no file is enabled";
}

TEST_F(PamFiles, GetBackTheControlAndCommentOfAReplacedRule) {
    Files stock = stockFiles(7);
    stock["smartcard-auth"] =
        "auth required pam_pkcs11.so nodebug wait_for_card\nauth required pam_deny.so # last\n";
    install(stock);
    ASSERT_TRUE(changeStatusWrapper(true, 7));
    ASSERT_TRUE(changeStatusWrapper(false, 7));
    EXPECT_EQ(installed()["smartcard-auth"], stock["smartcard-auth"]);

    ASSERT_TRUE(changeStatusWrapper(true, 7));
    fs::remove("/etc/pam.d/smartcard-auth.cardrig-bak");
    ASSERT_TRUE(changeStatusWrapper(false, 7));
    EXPECT_THAT(installed()["smartcard-auth"], HasSubstr("default=die]\tpam_pkcs11.so"));
}

TEST_F(PamFiles, StayUntouchedWhenOneCannotBeChanged) {
    Files files = stockFiles(7);
    files["password-auth"] = "auth required pam_unix.so\n";
    install(files);
    EXPECT_EQ(doStatus(7), PamStatus::inconsistent);
    EXPECT_FALSE(changeStatusWrapper(true, 7));
    EXPECT_EQ(installed(), files);

    // A rule inside a block, and the first rule of each block.
    for (const char* lost : {"pam_fprintd", "success=4", "pam_env.*CARDRIG"}) {
        for (const int release : {7, 8}) {
            SCOPED_TRACE(VS("%s on release %d", lost, release));
            install(stockFiles(release));
            ASSERT_TRUE(changeStatusWrapper(true, release));
            ASSERT_EQ(system(VS("sed -i '/%s/d' /etc/pam.d/smartcard-auth", lost).c_str()), 0);
            const Files incomplete = installed();
            EXPECT_EQ(doStatus(release), PamStatus::inconsistent);
            EXPECT_FALSE(changeStatusWrapper(false, release));
            EXPECT_EQ(installed(), incomplete);
        }
    }
}

TEST_F(PamFiles, AreChangedByTheModesThatNoOptionSelects) {
    install(stockFiles(8));
    writeFile("/usr/bin/rpm", "#!/bin/sh\necho 3.44\n", 0755);
    const auto runMode = [](Mode mode) {
        RootHelper helper;
        RunLock lock;
        return run({.mode = mode}, lock, helper);
    };
    testing::internal::CaptureStderr();
    EXPECT_EQ(runMode(Mode::status), 112);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                HasSubstr("Min version check failed for nss-tools : 3.11.9 > 3.44\n"));
    writeFile("/usr/bin/rpm", "#!/bin/sh\necho 4.0.0\n", 0755);
    EXPECT_EQ(runMode(Mode::enable), 0);
    EXPECT_EQ(runMode(Mode::status), 0);
    const Files enabled = installed();
    fs::remove("/usr/lib64/pkcs11/libvelmorapkcs11.so");
    EXPECT_EQ(runMode(Mode::status), 113);
    EXPECT_EQ(runMode(Mode::enable), 0);
    EXPECT_EQ(meaningOf(installed()["smartcard-auth"]), meaningOf(enabled.at("smartcard-auth")));
    EXPECT_EQ(runMode(Mode::disable), 0);
    saveSetting("domain", "", SettingAccess::open);
    EXPECT_EQ(runMode(Mode::enable), EXIT_OTHER_ERROR);
    EXPECT_EQ(runMode(Mode::status), 112);
}

TEST_F(PamFiles, NameAModuleThatExists) {
    const std::string old = "/opt/velmora/lib64/pkcs11/libcoolkeypk11.so";
    const struct {
        const char* configured;
        int release;
        std::string path;
    } cases[] = {{" /bin/sh\n", 8, "/bin/sh"},
                 {"/nowhere", 7, old},
                 {"", 0, old},
                 {"/usr/lib64/pkcs11/libvelmorapkcs11.so", 8, "/usr/lib64/opensc-pkcs11.so"}};
    for (const auto& c : cases) {
        Props().setProperty("rhel.smartcard.pkcs11.module", c.configured);
        EXPECT_EQ(verifyPKCS11Module(c.release), c.path) << c.configured;
    }
}

}  // namespace
}  // namespace smartcard
