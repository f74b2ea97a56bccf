#include "base/kerberos/keytab_writer.h"

#include <gmock/gmock.h>
#include <sys/mount.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/test_keytab.h"
#include "base/system/test_peer.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsSupersetOf;

constexpr const char* KEYTAB = "/etc/krb5.keytab";
constexpr const char* CONFIGURATION = "/etc/velmorix/velmorix.conf";

std::optional<std::vector<KdcServer>> noControllers(const std::string&, KdcService) {
    return std::vector<KdcServer>();
}

// The salt is that of the rule, since no controller can be asked.
class WritingKeys : public testing::Test {
protected:
    WritingKeys() {
        locateKdcSlot().fill(noControllers);
        std::filesystem::create_directories("/etc/velmorix");
        configure("");
        std::filesystem::remove(KEYTAB);
    }

    static void configure(const std::string& text) { writeFile(CONFIGURATION, text); }

    size_t write(std::string_view password, krb5_kvno kvno, const SpnList& spns = {"host/a"}) {
        return writeKrb5Keytab(context, password, accountWith(kvno, spns));
    }
    KeytabAccount accountWith(krb5_kvno kvno, const SpnList& spns) const {
        return {.principal = account, .spns = spns, .computerName = "host1$", .kvno = kvno};
    }

    const KerberosContext context;
    const KerberosPrincipal account = parsePrincipal(context, "host1$@CORP.TEST");
};

TEST_F(WritingKeys, GivesEachServiceItsEnctypes) {
    configure(
        "quorad.krb5.tkt.encryption.types: aes256-cts bogus des-cbc-md5\n"
        "quorad.krb5.tkt.encryption.types.HTTP: arcfour-hmac-md5\n"
        "quorad.krb5.tkt.encryption.types.HTTP/b: aes128-cts rc4-hmac arcfour-hmac\n");
    EXPECT_EQ(write("secret", 5, {"HTTP/a", "HTTP/b@CORP.TEST", "host/a", "a@b@c", "Host/a"}), 8u);
    EXPECT_THAT(listKeytab(context),
                ElementsAre("HTTP/a 5 23", "HTTP/b 5 17", "HTTP/b 5 23", "Host/a 5 18",
                            "host/a 5 18", "host1$ 5 17", "host1$ 5 18", "host1$ 5 23"));
    const KeytabKeys keys = getKeytabKeys(context, "", 5);
    const auto aes = deriveKey(context, 18, "secret", "CORP.TESThosthost1.corp.test");
    EXPECT_EQ(keys.at(18).view(), bytesOf(*aes));

    // The caller's choice comes first.
    KeytabAccount given = accountWith(6, {});
    given.enctypes = {1, 3, 23, 17, 18};
    EXPECT_EQ(writeKrb5Keytab(context, "secret", given), 3u);
    given.enctypes = {1, 3};
    EXPECT_THROW(writeKrb5Keytab(context, "secret", given), KerberosException);
}

TEST_F(WritingKeys, ReplacesOtherKeysOfTheSameVersion) {
    EXPECT_EQ(write("old", 2), 6u);
    EXPECT_EQ(write("old", 2), 0u);
    EXPECT_EQ(write("new", 2), 6u);
    EXPECT_EQ(listKeytab(context).size(), 6u);
    EXPECT_EQ(getKeytabKeys(context, "", 2).at(23).view(),
              bytesOf(*deriveKey(context, 23, "new", "")));
}

TEST_F(WritingKeys, KeepsAsManyVersionsAsConfigured) {
    const struct {
        const char* number;
        size_t versions;
    } cases[] = {{"2", 2}, {"0", 3}, {"many", 3}, {"25", 10}};
    for (const auto& c : cases) {
        configure(std::string("quorad.krb5.tkt.encryption.types: arcfour-hmac\n") +
                  "quorad.krb5.keytab.entries: " + c.number + "\n");
        std::filesystem::remove(KEYTAB);
        for (krb5_kvno kvno = 2; kvno < 14; ++kvno) write("secret", kvno);
        EXPECT_EQ(listKeytab(context).size(), 2 * c.versions) << c.number;
    }
    // After a new join.
    write("secret", 1);
    EXPECT_THAT(listKeytab(context), ElementsAre("host/a 1 23", "host1$ 1 23"));
}

TEST_F(WritingKeys, KeepsTheNewVersionWhateverTheClockSaid) {
    {
        KerberosKeytab keytab(context);
        for (krb5_kvno kvno = 2; kvno < 5; ++kvno)
            addKey(context, keytab, "host1$", kvno, 4'000'000'000 + kvno);
        keytab.commit();
    }
    write("secret", 5, {});
    EXPECT_THAT(listKeytab(context), IsSupersetOf({"host1$ 3 18", "host1$ 4 18", "host1$ 5 18"}));
}

TEST_F(WritingKeys, AddsServicesWithTheKeysThatAreThere) {
    write("secret", 4);
    EXPECT_EQ(krb5KeytabAddSpns(context, accountWith(4, {"HTTP/a"})), 3u);
    EXPECT_THAT(listKeytab(context), IsSupersetOf({"HTTP/a 4 17", "HTTP/a 4 18", "HTTP/a 4 23"}));
    EXPECT_EQ(listKeytab(context).size(), 9u);
    EXPECT_THROW(krb5KeytabAddSpns(context, accountWith(5, {"HTTP/b"})), KerberosException);
}

TEST_F(WritingKeys, GivesServicesNoKeyOfAnotherAccount) {
    {
        KerberosKeytab keytab(context);
        addKey(context, keytab, "web", 4);
        keytab.commit();
    }
    write("secret", 4);
    KeytabAccount given = accountWith(4, {"HTTP/a"});
    given.enctypes = {ENCTYPE_AES256_CTS_HMAC_SHA1_96};
    EXPECT_EQ(krb5KeytabAddSpns(context, given), 1u);
    const auto added = entriesOfSpns(context, KerberosKeytab(context), {"HTTP/a"});
    ASSERT_EQ(added.size(), 1u);
    EXPECT_EQ(bytesOf(added.front()->key),
              bytesOf(*deriveKey(context, 18, "secret", "CORP.TESThosthost1.corp.test")));
}

TEST_F(WritingKeys, WritesServicesWithoutAnAccountName) {
    KeytabAccount nameless = accountWith(2, {"host/a"});
    nameless.computerName.clear();
    EXPECT_EQ(writeKrb5Keytab(context, "secret", nameless), 3u);
}

TEST_F(WritingKeys, NeedsAControllerForAUsersSalt) {
    const KerberosPrincipal ann = parsePrincipal(context, "ann@CORP.TEST");
    EXPECT_THROW(
        writeKrb5Keytab(context, "secret", {.principal = ann, .computerName = "ann", .kvno = 2}),
        KerberosException);
    EXPECT_FALSE(std::filesystem::exists(KEYTAB));
}

// Controllers refuse the question about an account whose password is older than their AES.
TEST_F(WritingKeys, WritesTheKeysOfOldAccounts) {
    const TestPeer kdc(SOCK_STREAM);
    locateKdcSlot().fill([&](const std::string&, KdcService) {
        return std::vector<KdcServer>{{"127.0.0.1", static_cast<uint16_t>(kdc.port())}};
    });
    const KerberosPrincipal old = parsePrincipal(context, "old@CORP.TEST");
    krb5_error refusal{};
    refusal.error = KRB5KDC_ERR_ETYPE_NOSUPP - ERROR_TABLE_BASE_krb5;
    refusal.server = old;
    KerberosData message(context);
    ASSERT_EQ(krb5_mk_error(context, &refusal, message.out()), 0);
    std::jthread answering([&] {
        const Descriptor client(kdc.accept());
        char request[4096];
        EXPECT_GT(recv(client, request, sizeof request, 0), 0);
        const uint32_t size = htonl(message->length);
        send(client, &size, sizeof size, 0);
        send(client, message->data, message->length, 0);
    });
    EXPECT_EQ(
        writeKrb5Keytab(context, "secret", {.principal = old, .computerName = "old", .kvno = 2}),
        3u);
}

TEST_F(WritingKeys, LeavesTheKeytabWhenTheDiskIsFull) {
    write("old", 2);
    const std::string old = readFile(KEYTAB);
    std::filesystem::create_directory("/tmp/small");
    ASSERT_EQ(mount("tmpfs", "/tmp/small", "tmpfs", 0, "size=8k"), 0);
    writeFile("/tmp/small/keytab", old);
    writeFile("/tmp/small/other", std::string(4096, 'x'));
    KeytabAccount full = accountWith(3, {"host/a"});
    full.keytabFile = "/tmp/small/keytab";
    EXPECT_THROW(writeKrb5Keytab(context, "new", full), SystemException);
    EXPECT_EQ(readFile(full.keytabFile), old);
    EXPECT_EQ(umount("/tmp/small"), 0);
}

TEST_F(WritingKeys, LeavesTheKeytabWhateverFails) {
    write("old", 2);
    const std::string old = readFile(KEYTAB);
    size_t failures = 0;
    // The first of them writes the content.
    for (const std::string call : {"sendfile", "fchown", "fchmod", "fsync", "/^rename"}) {
        for (int number = 1;; ++number) {
            writeFile(KEYTAB, old);
            const std::string command =
                VS("ASAN_OPTIONS=detect_leaks=0 strace -o /tmp/trace -e "
                   "inject=%s:error=EIO:when=%d %s "
                   "--gtest_brief=1 --gtest_also_run_disabled_tests "
                   "--gtest_filter=*DISABLED_ChangeKeys "
                   ">/tmp/output 2>&1",
                   call.c_str(), number, std::filesystem::read_symlink("/proc/self/exe").c_str());
            const bool hasFailed = system(command.c_str()) != 0;
            const std::string trace = readFile("/tmp/trace");
            const size_t injected = trace.find("(INJECTED)");
            if (injected == std::string::npos) {
                ASSERT_FALSE(hasFailed) << readFile("/tmp/output");
                break;
            }
            ++failures;
            // The folder is synced after the rename, when nothing is left to be saved.
            const bool isRenamed = trace.find("\nrename") < trace.rfind('\n', injected);
            EXPECT_EQ(readFile(KEYTAB) == old, hasFailed && !isRenamed) << call << " " << number;
            EXPECT_THAT(listKeytab(context), IsSupersetOf({"host1$ 2 18", "host/a 2 18"}));
        }
    }
    EXPECT_GE(failures, 8u);
}

// What the test above lets fail.
TEST(Traced, DISABLED_ChangeKeys) {
    locateKdcSlot().fill(noControllers);
    const KerberosContext context;
    const KerberosPrincipal account = parsePrincipal(context, "host1$@CORP.TEST");
    writeKrb5Keytab(context, "new",
                    {.principal = account, .computerName = "host1$", .kvno = 3, .enctypes = {18}});
}

TEST_F(WritingKeys, RemovesHigherVersionsOfTheSamePrincipalsOnly) {
    configure("quorad.krb5.tkt.encryption.types: aes256-cts\n");
    KerberosKeytab keytab(context);
    for (const krb5_kvno kvno : {2, 7, 8})
        for (const char* name : {"HOST1$", "host/a", "host/a@MIT.REALM", "HTTP/web"})
            addKey(context, keytab, name, kvno);
    keytab.commit();
    write("after the new join", 2, {"host/a", "HTTP"});
    EXPECT_THAT(listKeytab(context),
                ElementsAre("HTTP 2 18", "HTTP/web 2 18", "HTTP/web 7 18", "HTTP/web 8 18",
                            "host/a 2 18", "host/a@MIT.REALM 2 18", "host/a@MIT.REALM 7 18",
                            "host/a@MIT.REALM 8 18", "host1$ 2 18"));
}

}  // namespace
}  // namespace zorv
