/*
 * Runs short shell texts and the program's own check scripts through a real shell, and compares
 * the tests that they report, as "title|state|comments", with the expected ones. The suite first
 * writes the scripts into a work directory and makes it the current one, which the relative file
 * names below rely on. Each run replaces `errors` with what it wrote to standard error. The tests
 * overwrite files in /etc, /opt and /srv, so they need the rights for that and a host that may be
 * changed.
 */
#include "preflint/scripts.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "base/foundation/files.h"
#include "preflint/settings.h"
#include "preflint/test_results.h"
#include "safe/clock.h"

namespace preflint {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using Texts = std::vector<std::string>;

class Scripts : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // The quote, the spaces, the semicolon and the `$(work)` would break a command that used
        // this path without proper quoting. The slash at the end is required, because file names
        // are appended to the directory as they are.
        std::filesystem::create_directories("/srv/it's; $(work) /");
        settings().workDirectory = "/srv/it's; $(work) /";
        // `runText` writes "test.sh" to the current directory, while `runCheckScript` looks for it
        // in the work directory, so the two must be the same.
        ASSERT_EQ(chdir(settings().workDirectory.c_str()), 0);
        setenv("PREFLINT_TMP_DIR", "/srv", 1);
        writePayloadFiles();
    }

    // What is told on standard error stands in `errors`, diagnostics included.
    Texts run(const std::string& name) {
        // The capture encloses the whole call, since the failure banner is printed only after the
        // script has ended.
        testing::internal::CaptureStderr();
        Texts results = resultsOf([&] { runCheckScript(name); });
        errors = testing::internal::GetCapturedStderr();
        return results;
    }
    Texts runText(const std::string& text) {
        // The file needs no execute permission, as `runCheckScript` passes its path to sh.
        writeFile("test.sh", text);
        return run("test.sh");
    }

    std::string errors;
};

// Puts a tool in front of the host's own.
void install(const std::string& path, const std::string& text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    // A script calls this tool by its name or path, so it must be executable and have an
    // interpreter line, unlike test.sh.
    writeFile(path, "#!/bin/sh\n" + text + "\n", 0755);
}

TEST_F(Scripts, ReportThroughTheirLines) {
    // The first case shows that a comment keeps its leading space and that its percent signs are
    // not taken as a format. "BFOO" has no description, which leaves just the space after the id.
    // In the third case, the second B ends test A, and the lines after E find no open test and are
    // dropped. In the fourth, the carriage returns, the empty line and the unknown X are skipped,
    // and the last F has no newline, so it is never handled and the state stays Note. For the same
    // reason the last case reports nothing.
    const struct {
        const char* script;
        Texts results;
    } cases[] = {
        {"echo 'BID two words'; echo W; echo W; echo 'C 50%s %n'; echo E",
         {"ID two words|Warning| 50%s %n"}},
        {"echo BFOO; echo N; echo W", {"FOO |Warning"}},
        {"echo 'BA a'; echo 'BB b'; echo F; echo E; echo Clost; echo F",
         {"A a|Pass", "B b|Failed"}},
        {"printf 'BA a\\r\\nX\\n\\nN\\nF'", {"A a|Note"}},
        {"printf 'BA a'", {}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(runText(c.script), c.results) << c.script;
        EXPECT_EQ(errors, "") << c.script;
    }
}

TEST_F(Scripts, HaveTheirFailuresTold) {
    const std::string banner =
        "\n******** Internal test failure in /srv/it's; $(work) /test.sh ********\n";
    // A banner appears when the status is not 0 or when something was written to standard error,
    // which alone leaves the test at Pass. The escape character is shown as \1b, while tab and
    // newline are kept. A script that breaks off gives a warning to the test still open, or to a
    // new SCRIPT test if there is none. SIGTERM is signal 15, so the status is 128 + 15 = 143.
    const struct {
        const char *script, *result, *told;
    } cases[] = {
        {"echo 'BA a'; printf 'oh\\033\\t\\n' >&2", "A a|Pass", "oh\\1b\t\nreturn code =0\n"},
        {"echo 'BA a'; exit 3", "A a|Warning|This check did not come to its end",
         "return code =3\n"},
        {"exit 3", "SCRIPT Run test.sh|Warning|This check did not", "return code =3\n"},
        {"echo 'BA a'; kill -TERM $$", "A a|Warning|This check did not come to its end",
         "return code =143\n"},
    };
    for (const auto& c : cases) {
        EXPECT_THAT(runText(c.script), ElementsAre(testing::StartsWith(c.result)));
        EXPECT_EQ(errors, banner + c.told);
    }
    // With status 0 and no output at all, there is neither a test nor a banner.
    EXPECT_THAT(runText("exit 0"), IsEmpty());
    EXPECT_EQ(errors, "");
}

// A minute passes in the blink of an eye.
struct FastClock final : Clock {
    // Scaling the time since the epoch keeps the clock monotonic but makes it run 200 times as
    // fast, so the limit of 60 seconds is over after 0.3 real ones.
    Monotonic monotonic() const override {
        return Monotonic(200 * Clock::monotonic().time_since_epoch());
    }
};

TEST_F(Scripts, EndWhenTheyHang) {
    FastClock clock;
    // The replacement must be in place before a script starts, as its deadline is computed then,
    // and must be undone before `clock` goes out of scope.
    replaceClock(&clock);
    // Here `sleep` is a child of the shell. It ends only because the signal goes to the whole
    // process group.
    EXPECT_THAT(runText("echo 'BA a'; sleep 98765 & wait"),
                ElementsAre(StartsWith("A a|Warning|This check did not come to its end")));
    EXPECT_THAT(runText("sleep 98765"), ElementsAre(StartsWith("SCRIPT Run test.sh|Warning")));
    replaceClock(nullptr);
    // `errors` holds the second run alone. SIGKILL is signal 9, which gives 128 + 9 = 137.
    EXPECT_THAT(errors, EndsWith("killed after 60 seconds\nreturn code =137\n"));
    // Proves that both sleeps are gone. The brackets keep grep from finding itself: the pattern
    // matches "sleep", but not the "[s]leep" in its own arguments.
    EXPECT_EQ(runCaptured("ps -eo args | grep '[s]leep 98765'").output, "");
}

TEST_F(Scripts, CaptureCommands) {
    // Both streams share one pipe, so the texts arrive in the order in which they were written.
    const CapturedRun run = runCaptured("echo out; echo err >&2; exit 5");
    EXPECT_EQ(run.output, "out\nerr\n");
    EXPECT_EQ(run.status, 5);
}

TEST_F(Scripts, CheckThatHostsAreLookedUpInDns) {
    const std::string title = "NSHOSTS Check hosts line in /etc/nsswitch.conf |";
    // An action in brackets between the sources does no harm, nor does white space before the
    // keyword, but a "dns" behind a # does not count. With two hosts lines the last one decides:
    // it has dns, so the result is a warning and not a failure.
    const struct {
        const char *configuration, *result;
    } cases[] = {
        {"passwd: files\nhosts: files mdns4 [NOTFOUND=return] dns\n", "Pass"},
        {" \thosts:\tdns\n", "Pass"},
        {"hosts: files # dns\n",
         "Failed|preflint needs dns to resolve hosts|"
         "Please add dns to the hosts line in /etc/nsswitch.conf ."},
        {"hosts: files\nhosts: dns files\n",
         "Warning|Multiple lines for hosts have been detected in /etc/nsswitch.conf|"
         "Only the last one will be inspected"},
    };
    for (const auto& c : cases) {
        writeFile("/etc/nsswitch.conf", c.configuration);
        EXPECT_THAT(run("netcheck.sh"), ElementsAre(title + c.result)) << c.configuration;
        EXPECT_EQ(errors, "");
    }
}

TEST_F(Scripts, KnowTheSupportedDistributions) {
    // All of these are removed before each case, so that neither the host's own files nor those of
    // the case before can influence the result.
    const char* files[] = {"/etc/os-release",     "/etc/lsb-release",        "/etc/debian_version",
                           "/etc/redhat-release", "/etc/enterprise-release", "/etc/oracle-release",
                           "/etc/SuSE-release",   "/etc/system-release",     "/etc/issue"};
    // The cases also fix which file wins: lsb-release turns an Ubuntu into an unknown system, and
    // oracle-release overrules redhat-release. Of the version, "7.9" is cut to rhel7, while "15.3"
    // is kept whole in suse15.3. The name with `$(touch /tmp/ran)` must be read as plain text,
    // never run by the shell.
    const struct {
        std::map<std::string, std::string> files;
        const char* revision;
    } cases[] = {
        {{{"/etc/os-release", "NAME=\"Debian GNU/Linux\"\nVERSION_ID=\"12\"\n"}}, "deb12"},
        {{{"/etc/os-release", "NAME='Debian GNU/Linux'\nVERSION_ID='7'\n"}}, "unknown"},
        {{{"/etc/os-release", "NAME=Fedora\nVERSION_ID=28\n"}}, "unknown"},
        {{{"/etc/os-release", "NAME=\"Red Hat Enterprise Linux Server\"\nVERSION_ID=\"7.9\"\n"}},
         "rhel7"},
        {{{"/etc/os-release", "NAME=\"Amazon Linux AMI\"\nVERSION_ID=\"2017.03\"\n"}}, "unknown"},
        {{{"/etc/os-release", "NAME=\"Amazon Linux AMI\"\nVERSION_ID=\"2018.03\"\n"}}, "amazon"},
        {{{"/etc/os-release", "NAME=SLES\nVERSION_ID=\"15.3\"\n"}}, "suse15.3"},
        {{{"/etc/os-release", "NAME=Ubuntu\nVERSION_ID=\"20.04\"\n"},
          {"/etc/lsb-release", "DISTRIB_ID=LinuxMint\n"}},
         "unknown"},
        {{{"/etc/os-release", "NAME=\"$(touch /tmp/ran)\"\nVERSION_ID=\"`touch /tmp/ran`\"\n"}},
         "unknown"},
        {{{"/etc/redhat-release", "Red Hat Enterprise Linux Client release 6.5 (Santiago)\n"}},
         "rheld6"},
        {{{"/etc/redhat-release", "Red Hat Enterprise Linux Server release 6.5 (Santiago)\n"},
          {"/etc/oracle-release", "Oracle Linux Server release 6.5\n"}},
         "oracle6"},
        {{{"/etc/SuSE-release",
           "SUSE Linux Enterprise Server 11 (x86_64)\nVERSION = 11\nPATCHLEVEL = 4\n"}},
         "suse11"},
        {{{"/etc/SuSE-release",
           "SUSE Linux Enterprise Desktop 11 (x86_64)\nVERSION = 11\nPATCHLEVEL = 1\n"}},
         "unknown"},
        {{{"/etc/issue", "VMware ESX 4.1\n"}, {"/etc/redhat-release", "CentOS release 6.10\n"}},
         "unknown"},
        {{}, "unknown"},
    };
    for (const auto& c : cases) {
        for (const char* file : files) std::filesystem::remove(file);
        for (const auto& [path, text] : c.files) writeFile(path, text);
        // One side must be a std::string, as comparing two `const char*` would compare addresses.
        const bool isKnown = c.revision != std::string("unknown");
        EXPECT_THAT(run("linuxcheck.sh"),
                    ElementsAre(isKnown ? EndsWith("supported OS|Pass")
                                        : EndsWith("is not supported|by Halvard."),
                                "PATCH Linux patch check|Pass"))
            << c.revision;
        EXPECT_THAT(errors, EndsWith(std::string("osrev=") + c.revision + "\n"));
    }
    // This file would exist if a value from os-release had been executed.
    EXPECT_FALSE(std::filesystem::exists("/tmp/ran"));
}

TEST_F(Scripts, WarnOfASambaThatJoinsByItself) {
    const std::string path = getenv("PATH");
    // The scripts inherit this PATH and so find the installed tools before the host's. It is put
    // back at the end for the tests that follow.
    setenv("PATH", ("/srv/tools:" + path).c_str(), 1);
    // The fake testparm also writes to standard error. The script has to swallow that, or the
    // banner with the word "failure" would show up in `errors`.
    const auto check = [&](const char* version, const char* security) {
        install("/srv/tools/smbstatus", std::string("echo ") + version);
        install("/srv/tools/testparm",
                std::string("echo noise >&2; echo '\tsecurity = ") + security + "'");
        const Texts results = run("sambacheck.sh");
        EXPECT_THAT(errors, Not(HasSubstr("failure")));
        return results;
    };
    const std::string title = "SAMBA Inspecting Samba installation|";
    EXPECT_THAT(check("Version 4.17", "USER"), ElementsAre(title + "Pass"));
    EXPECT_THAT(check("Version 4.17", "ADS"), ElementsAre(StartsWith(title + "Warning|")));
    EXPECT_THAT(check("Version 4.17-vxq", "ADS"), ElementsAre(title + "Pass"));
    // The tool stays installed for the checks after it, so the order matters: the warning expected
    // above needs it to be absent. Release 5.3.0 lifts the warning for ADS, and 0.9.9 brings it
    // back.
    install("/opt/velmora/sbin/tethard", "echo tethard of Plindor release 5.3.0-100");
    EXPECT_THAT(check("Version 4.17", "ADS"), ElementsAre(title + "Pass"));
    install("/opt/velmora/sbin/tethard", "echo tethard of Plindor release 0.9.9-100");
    EXPECT_THAT(check("Version 4.17", "ADS"), ElementsAre(StartsWith(title + "Warning|")));
    setenv("PATH", path.c_str(), 1);
}

TEST_F(Scripts, CheckThatOpenSshLogsOnThroughPam) {
    std::filesystem::create_directories("/etc/ssh/local.d");
    // The Include cases below reach this file by an absolute pattern and by a relative one, which
    // is resolved from /etc/ssh although the configuration itself lies in /etc.
    writeFile("/etc/ssh/local.d/no.conf", "UsePAM no");
    // The fake sshd writes everything to standard error and exits with 1, whatever it is asked.
    // The script must cope with both without causing a banner, and must leave no sshd.conf in the
    // work directory.
    const auto check = [&](const std::string& version, const std::string& configuration) {
        // Says what it thinks of the file that it is given.
        install("/opt/velmora/sbin/sshd",
                "case $1 in -t) grep -i pam \"$3\" | grep -v 'UsePAM' | sed 's/^/Bad configuration "
                "option: /';; *) echo unknown option; echo '" +
                    version + "';; esac >&2; exit 1");
        writeFile("/etc/sshd_config", configuration);
        const Texts results = run("sshcheck.sh");
        EXPECT_THAT(errors, Not(HasSubstr("failure")));
        EXPECT_FALSE(std::filesystem::exists("sshd.conf"));
        return results;
    };
    // A good result ends with the version and a full stop, the others with advice. One case
    // includes /etc/sshd_config in itself, which must not loop forever. A setting below a Match
    // line does not count for the whole server. An empty configuration is enough for 3.7.1p1 but
    // not for 3.7.1p2, which needs UsePAM to be set.
    const struct {
        const char *version, *configuration, *ending;
    } cases[] = {
        {"OpenSSH_9.2p1 Debian-2", "UsePAM yes\nKbdInteractiveAuthentication no\n", "Debian-2."},
        {"OpenSSH_9.2p1", "usepam=YES\n", "9.2p1."},
        // The first value counts, wherever it stands.
        {"OpenSSH_9.2p1", "UsePAM no\nUsePAM yes\n", "provides Kerberos GSSAPI support."},
        {"OpenSSH_9.2p1", "Include /etc/ssh/local.d/*.conf\nUsePAM yes\n",
         "provides Kerberos GSSAPI support."},
        {"OpenSSH_9.2p1", "include none.conf \"local.d/n?.conf\"\nUsePAM yes\n",
         "provides Kerberos GSSAPI support."},
        {"OpenSSH_9.2p1", "UsePAM yes\nInclude local.d/*.conf /etc/sshd_config\n", "9.2p1."},
        {"OpenSSH_9.2p1", "UsePAM yes\nMatch User ann\nChallengeResponseAuthentication no\n",
         "9.2p1."},
        {"OpenSSH_9.2p1", "#UsePAM yes\n", "provides Kerberos GSSAPI support."},
        {"OpenSSH_9.2p1", "UsePAM yes\nChallengeResponseAuthentication no\n",
         "provides Kerberos GSSAPI support."},
        {"OpenSSH_3.7.1p1", "\n", "3.7.1p1."},
        {"OpenSSH_3.7.1p1", "UsePAM no\n", "provides Kerberos GSSAPI support."},
        {"OpenSSH_3.7.1p2", "\n", "provides Kerberos GSSAPI support."},
        {"OpenSSH_3.6.1p2", "\n", "should use an OpenSSH that supports PAM."},
    };
    for (const auto& c : cases)
        EXPECT_THAT(check(c.version, c.configuration), ElementsAre(EndsWith(c.ending)))
            << c.version << " " << c.configuration;
    // For this version line the result is Pass even though UsePAM is off.
    EXPECT_THAT(check("OpenSSH_8.0 Velmora", "UsePAM no\n"), ElementsAre(EndsWith("|Pass")));
}

TEST_F(Scripts, FindPerl) {
    // No tool is installed for this one, so the host itself must have a suitable perl.
    EXPECT_THAT(run("perlcheck.sh"),
                ElementsAre("PERL Verify perl is present and is a good version|Pass"));
}

}  // namespace
}  // namespace preflint
