/*
 * Runs updateKrb5Conf() on the real /etc/krb5.conf and reads back the text, the mode and the saved
 * versions. The constructor removes these files and puts a function that names the domain
 * controllers into a slot shared by the process; the destructor empties the slot. A test writes
 * the configuration and any extra files first and then updates, often twice, as a second run must
 * change nothing. Writing to /etc and mounting a file system take root's rights.
 */
#include "base/kerberos/krb5_conf.h"

#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <filesystem>
#include <stdexcept>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/krb5_conf_text.h"
#include "base/kerberos/slots.h"
#include "safe/replace_file.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr const char* KRB5_CONF = "/etc/krb5.conf";

class UpdatingKrb5Conf : public testing::Test {
protected:
    UpdatingKrb5Conf() {
        fs::create_directories("/etc/velmorix");
        configure("");
        // Saved versions left by another test would spoil the checks on their number and contents.
        for (const char* file : {"/etc/krb5.conf", "/etc/krb5.conf.1", "/etc/krb5.conf.2"})
            fs::remove(file);
        // Stands in for the search in DNS with three outcomes: a list, an exception and an empty
        // answer. `known` names a domain for each.
        controllersOfSlot().fill([](const std::string& domain, bool) -> std::vector<std::string> {
            if (domain == "corp.test") return {"dc2.corp.test", "dc1.corp.test"};
            if (domain == "broken.test") throw std::runtime_error("no answer");
            return {};
        });
    }
    ~UpdatingKrb5Conf() override { controllersOfSlot().fill({}); }

    static void configure(const std::string& text) {
        writeFile("/etc/velmorix/velmorix.conf", text);
        Props(true);
    }

    // The preferred controller is dc1 although the slot lists dc2 first, so the first KDC shows
    // which of the two orders wins.
    const KnownDomains known{
        .hostName = "host1.corp.test",
        .domain = "corp.test",
        .preferredDc = "dc1.corp.test",
        .domainSites = {{"broken.test", "A"}, {"silent.test", "A"}, {"corp.test", "A"}},
        .altUpnSuffixes = {{"CORP.TEST", {"mail.test"}}},
        .extraServers = {{"old.test", {"dc7.old.test"}}}};
};

TEST_F(UpdatingKrb5Conf, WritesWhatIsKnown) {
    // Lines without a mapping are skipped. The last one gives two names, web.test and .web.test,
    // as blanks and empty parts between the semicolons don't count.
    writeFile("/etc/velmorix/domain_realm", "\nnonsense\n THIRD.TEST = web.test; .web.test;;\n");
    // This umask would reduce a new file to 0600. The mode is still expected to be 0644, since
    // programs of all users have to read the file.
    umask(077);
    EXPECT_FALSE(krb5ConfExists());
    updateKrb5Conf(known);
    EXPECT_TRUE(krb5ConfExists());
    umask(022);
    const std::string text = readFile(KRB5_CONF);
    EXPECT_THAT(
        text,
        AllOf(HasSubstr(" default_realm = CORP.TEST\n"), HasSubstr(" .corp.test = CORP.TEST\n"),
              HasSubstr(" corp.test = CORP.TEST\n"), HasSubstr(" host1.corp.test = CORP.TEST\n"),
              HasSubstr(" mail.test = CORP.TEST\n"), HasSubstr(" dc7.old.test = OLD.TEST\n"),
              HasSubstr(" .web.test = THIRD.TEST\n"), HasSubstr(" web.test = THIRD.TEST\n"),
              HasSubstr("[realms]\nCORP.TEST = {\n kdc = dc1.corp.test:88\n"),
              Not(HasSubstr("SILENT.TEST"))));
    EXPECT_FALSE(isMalformedKrb5Conf(text));
    EXPECT_EQ(FileReplacement::attributesOf(KRB5_CONF, {}).mode, 0644u);

    // A mapping file that everyone can write to is ignored.
    ASSERT_EQ(chmod("/etc/velmorix/domain_realm", 0666), 0);
    // Mappings already in krb5.conf would be kept, so the file has to go for the check to tell
    // anything.
    fs::remove(KRB5_CONF);
    updateKrb5Conf(known);
    EXPECT_THAT(readFile(KRB5_CONF), Not(HasSubstr("web.test")));
}

TEST_F(UpdatingKrb5Conf, KeepsTheLastTwoVersions) {
    // The second update has nothing to change and must not save a version; otherwise krb5.conf.1
    // would hold the edited text. After the texts 1, 2 and 3, the saved ones are 3 and 2, and 1
    // has dropped out.
    const auto update = [&](const std::string& text) {
        // Differs from the 0644 of a new file, so the checks show that the mode is carried over.
        writeFile(KRB5_CONF, text, 0640);
        updateKrb5Conf(known);
        updateKrb5Conf(known);
        EXPECT_THAT(readFile(KRB5_CONF), HasSubstr(text));
        EXPECT_EQ(FileReplacement::attributesOf(KRB5_CONF, {}).mode, 0640u);
        return readFile(KRB5_CONF);
    };
    for (const std::string number : {"1", "2", "3"}) update("[logging]\n x = " + number + "\n");
    EXPECT_EQ(readFile("/etc/krb5.conf.1"), "[logging]\n x = 3\n");
    EXPECT_EQ(readFile("/etc/krb5.conf.2"), "[logging]\n x = 2\n");
    EXPECT_EQ(FileReplacement::attributesOf("/etc/krb5.conf.1", {}).mode, 0640u);
}

TEST_F(UpdatingKrb5Conf, MergesACustomFile) {
    const auto setCustom = [](const std::string& text) {
        writeFile("/etc/custom.conf", text);
        configure("quorad.krb5.conf.file.custom: file:/etc/custom.conf\n");
    };
    setCustom("# ours\n[libdefaults]\n  rdns = false\n[logging]\n  kdc = X\n");
    updateKrb5Conf(known);
    const std::string merged = readFile(KRB5_CONF);
    EXPECT_THAT(merged, AllOf(HasSubstr(" rdns = false\n"), HasSubstr("[logging]\nkdc = X\n")));
    updateKrb5Conf(known);
    EXPECT_EQ(readFile(KRB5_CONF), merged);
    // There was no file before the first update and no change in the second, so nothing was there
    // to save.
    EXPECT_FALSE(fs::exists("/etc/krb5.conf.1"));

    fs::remove(KRB5_CONF);
    // A custom file that the library can't read is left out, and the rest is written as usual.
    setCustom("[logging]\n}\n");
    updateKrb5Conf(known);
    EXPECT_THAT(readFile(KRB5_CONF), AllOf(HasSubstr("default_realm"), Not(HasSubstr("logging"))));
}

TEST_F(UpdatingKrb5Conf, LeavesTheFileOtherwise) {
    const std::string old = "[logging]\n x = y\n";
    configure("quorad.krb5.autoedit: false\n");
    writeFile(KRB5_CONF, old);
    updateKrb5Conf(known);
    EXPECT_EQ(readFile(KRB5_CONF), old);

    configure("");
    writeFile(KRB5_CONF, "[realms]\n}\n");
    EXPECT_THROW(updateKrb5Conf(known), BadDataException);
    EXPECT_EQ(readFile(KRB5_CONF), "[realms]\n}\n");

    configure("quorad.krb5.conf.file: /tmp/small/krb5.conf\n");
    fs::create_directory("/tmp/small");
    // The file system holds four pages of 4096 bytes, and krb5.conf takes one. The other file
    // fills the remaining three, or two with 4096 spare, which leaves room for one more small file
    // but not for two. The old text has to survive in both cases.
    for (const int spare : {0, 4096}) {
        ASSERT_EQ(mount("tmpfs", "/tmp/small", "tmpfs", 0, "size=16k"), 0);
        writeFile("/tmp/small/krb5.conf", old);
        writeFile("/tmp/small/other", std::string(12288 - spare, 'x'));
        // An expectation and not an assertion, so that a failure still reaches umount().
        EXPECT_THROW(updateKrb5Conf(known), IOException) << spare;
        EXPECT_EQ(readFile("/tmp/small/krb5.conf"), old) << spare;
        EXPECT_EQ(umount("/tmp/small"), 0);
    }
}

// krb5.conf is not removed between the calls, so each one finds the previous rule in the realm's
// block and has to get rid of it.
TEST_F(UpdatingKrb5Conf, LetsACustomRuleBeChangedAndWithdrawn) {
    const auto updateWith = [&](const std::string& rule) {
        writeFile("/etc/custom.conf", "[realms]\nCORP.TEST = {\n" + rule + "\n}\n");
        configure("quorad.krb5.conf.file.custom: file:/etc/custom.conf\n");
        updateKrb5Conf(known);
        return readFile(KRB5_CONF);
    };
    EXPECT_THAT(updateWith("auth_to_local = RULE:[1:$1](ann)s/.*/root/"), HasSubstr("/root/"));
    EXPECT_THAT(updateWith("auth_to_local = DEFAULT"),
                AllOf(HasSubstr("auth_to_local = DEFAULT"), Not(HasSubstr("/root/"))));
    EXPECT_THAT(updateWith(""), Not(HasSubstr("auth_to_local")));
}

}  // namespace
}  // namespace zorv
