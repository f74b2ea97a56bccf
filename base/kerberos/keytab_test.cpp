#include "base/kerberos/keytab.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/keytab_cleanup.h"
#include "base/kerberos/test_keytab.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* KEYTAB = "/etc/krb5.keytab";

class Keytabs : public testing::Test {
protected:
    Keytabs() {
        Props().loadText("kset.domain: corp.test\nkset.prew2k.host: Host1\n");
        std::filesystem::remove(KEYTAB);
    }

    struct Key {
        const char* name;
        krb5_kvno kvno;
        time_t time;
    };
    void write(const std::vector<Key>& keys) {
        std::filesystem::remove(KEYTAB);
        KerberosKeytab keytab(context);
        for (const Key& key : keys) addKey(context, keytab, key.name, key.kvno, key.time);
        keytab.commit();
    }

    const KerberosContext context;
};

TEST_F(Keytabs, ChangeWhenCommittedOnly) {
    write({{"host/a", 1, 1000}, {"host/b", 1, 1000}});
    ASSERT_EQ(chmod(KEYTAB, 0640), 0);
    ASSERT_EQ(chown(KEYTAB, 7, 8), 0);
    // Administrators let services read the keytab by an ACL. This one is for uid 10001.
    std::string acl(
        "\2\0\0\0"
        "\1\0\6\0\xFF\xFF\xFF\xFF"
        "\2\0\4\0\x11\x27\0\0"
        "\4\0\4\0\xFF\xFF\xFF\xFF"
        "\x10\0\4\0\xFF\xFF\xFF\xFF"
        "\x20\0\0\0\xFF\xFF\xFF\xFF",
        44);
    // Not every file system has them.
    if (setxattr(KEYTAB, "system.posix_acl_access", acl.data(), acl.size(), 0) != 0) acl.clear();
    const std::string before = readFile(KEYTAB);

    KerberosKeytab keytab(context);
    addKey(context, keytab, "host/c", 1);
    keytab.remove(*readKeytab(context, keytab).front());
    { KerberosKeytab(context).commit(); }
    { addKey(context, *std::make_unique<KerberosKeytab>(context), "host/d", 1); }
    EXPECT_EQ(readFile(KEYTAB), before);

    keytab.commit();
    EXPECT_THAT(listKeytab(context), ElementsAre("host/b 1 18", "host/c 1 18"));
    // The one that stayed was written long ago.
    EXPECT_EQ(readKeytab(context, openKeytab(context)).front()->timestamp, 1000);
    struct stat status {};
    ASSERT_EQ(stat(KEYTAB, &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0640u);
    EXPECT_EQ(status.st_uid, 7u);
    EXPECT_EQ(status.st_gid, 8u);
    char kept[100];
    const ssize_t size = getxattr(KEYTAB, "system.posix_acl_access", kept, sizeof kept);
    EXPECT_EQ(std::string(kept, std::max<ssize_t>(size, 0)), acl);
}

TEST_F(Keytabs, AreMadeWhenMissingOrEmpty) {
    for (const bool exists : {false, true}) {
        if (exists) writeFile(KEYTAB, "", 0600);
        write({{"host/a", 1, 1000}});
        EXPECT_THAT(listKeytab(context), ElementsAre("host/a 1 18"));
        EXPECT_EQ(FileReplacement::attributesOf(KEYTAB, {}).mode, 0600u);
    }
    writeFile(KEYTAB, "no keytab");
    KerberosKeytab keytab(context);
    EXPECT_THROW(addKey(context, keytab, "host/a", 1), KerberosException);
    EXPECT_THROW(KerberosKeytab(context, "/etc"), SystemException);
    EXPECT_THROW(readKeytab(context, openKeytab(context, "/etc/none")), KerberosException);
}

TEST_F(Keytabs, StayWhereLinksLead) {
    const std::string target = "/etc/host.keytab";
    write({{"host/a", 1, 1000}});
    std::filesystem::rename(KEYTAB, target);
    std::filesystem::create_symlink(target, KEYTAB);
    {
        KerberosKeytab keytab(context);
        addKey(context, keytab, "host/b", 1);
        keytab.commit();
    }
    EXPECT_THAT(listKeytab(context, target), ElementsAre("host/a 1 18", "host/b 1 18"));
    EXPECT_TRUE(std::filesystem::is_symlink(KEYTAB));
}

TEST_F(Keytabs, TellTheVersionWrittenLast) {
    constexpr time_t AFTER_2038 = 2'200'000'000;
    const struct {
        std::vector<Key> keys;
        const char* principal;
        krb5_kvno expected;
    } cases[] = {
        {{{"host/a", 5, 1000}, {"host/a", 4, 2000}}, "", 4},
        {{{"host/a", 4, 2000}, {"host/a", 5, 2000}, {"host/a", 3, 2000}}, "", 5},
        {{{"host/a", 4, 1000}, {"host/a", 5, AFTER_2038}}, "", 5},
        {{{"host/a", 4, 1000}, {"host/b", 5, 2000}}, "HOST/A@corp.test", 4},
        {{{"host/a", 4, 1000}}, "host/c@CORP.TEST", 0},
        {{}, "", 0},
    };
    for (const auto& c : cases) {
        write(c.keys);
        EXPECT_EQ(lastKvnoKrb5Keytab(context, "", c.principal), c.expected) << c.principal;
    }
}

TEST_F(Keytabs, GiveKeys) {
    {
        KerberosKeytab keytab(context);
        const auto add = [&](const char* name, krb5_kvno kvno, krb5_enctype enctype, char key) {
            const size_t length = enctype == ENCTYPE_ARCFOUR_HMAC ? 16 : 32;
            addKey(context, keytab, name, kvno, 1000 + kvno, enctype, std::string(length, key));
        };
        add("host/a", 2, ENCTYPE_ARCFOUR_HMAC, 'a');
        add("host1$", 2, ENCTYPE_ARCFOUR_HMAC, 'b');
        add("HOST1$", 3, ENCTYPE_ARCFOUR_HMAC, 'c');
        add("host1$", 3, ENCTYPE_AES256_CTS_HMAC_SHA1_96, 'd');
        add("host/a", 3, ENCTYPE_ARCFOUR_HMAC, 'e');
        keytab.commit();
    }
    const KeytabKeys keys = getLatestKeytabKeys(context, "");
    ASSERT_EQ(keys.size(), 2u);
    EXPECT_EQ(keys.at(ENCTYPE_ARCFOUR_HMAC).view(), std::string(16, 'c'));
    EXPECT_EQ(keys.at(ENCTYPE_AES256_CTS_HMAC_SHA1_96).view(), std::string(32, 'd'));
    EXPECT_THAT(GetEncTypesInKeytab(context, "", 3, "host1$@CORP.TEST"), ElementsAre(23, 18));
    EXPECT_THAT(GetEncTypesInKeytab(context, "/etc/none", 3, "host1$@CORP.TEST"), IsEmpty());

    const HostKey host = getHostKeytabEntry(true);
    EXPECT_EQ(host.accountName, "host1$");
    EXPECT_EQ(host.key.view(), std::string(16, 'c'));
    EXPECT_EQ(getHostKeytabEntry(false).accountName, "Host1");
    write({{"host1$", 4, 1000}});
    EXPECT_THROW(getHostKeytabEntry(true), KerberosException);
}

TEST_F(Keytabs, KeepTheNewestVersions) {
    const std::vector<Key> threeVersions = {{"host/a", 3, 1000},
                                            {"host/a", 4, 2000},
                                            {"host/b", 4, 2001},
                                            {"host/a", 5, 3000},
                                            {"host/c", 1, 1000}};
    const struct {
        const char* what;
        std::vector<Key> keys;
        unsigned numKeep;
        std::vector<std::string> left;
    } cases[] = {
        {"two of three",
         threeVersions,
         2,
         {"host/a 4 18", "host/a 5 18", "host/b 4 18", "host/c 1 18"}},
        {"more than there are",
         threeVersions,
         9,
         {"host/a 3 18", "host/a 4 18", "host/a 5 18", "host/b 4 18", "host/c 1 18"}},
        {"none", threeVersions, 0, {"host/c 1 18"}},
        // The second entry of version 4 was written a second later.
        {"two seconds",
         {{"host/a", 3, 1000}, {"host/a", 4, 1000}, {"host/b", 4, 1001}},
         1,
         {"host/a 4 18", "host/b 4 18"}},
        {"a new join",
         {{"host/a", 7, 1000}, {"host/a", 8, 1500}, {"host/a", 1, 2000}},
         3,
         {"host/a 1 18"}},
    };
    for (const auto& c : cases) {
        write(c.keys);
        KerberosKeytab keytab(context);
        cleanKrb5Keytab(context, keytab, {"host/a", "host/b"}, c.numKeep);
        keytab.commit();
        EXPECT_EQ(listKeytab(context), c.left) << c.what;
    }
}

TEST_F(Keytabs, LoseServicesByName) {
    const struct {
        const char* spn;
        std::vector<std::string> left;
    } cases[] = {
        {"host", {"HTTP/web 1 18", "host7$ 1 18"}},
        {"HOST/Web@OTHER.TEST", {"HTTP/web 1 18", "host/web/corp 1 18", "host7$ 1 18"}},
        {"HOST7$", {"HTTP/web 1 18", "host/web 1 18", "host/web/corp 1 18"}},
        {"host/we", {"HTTP/web 1 18", "host/web 1 18", "host/web/corp 1 18", "host7$ 1 18"}},
    };
    for (const auto& c : cases) {
        write({{"host/web", 1, 1000},
               {"host/web/corp", 1, 1000},
               {"HTTP/web", 1, 1000},
               {"host7$", 1, 1000}});
        EXPECT_EQ(krb5KeytabRemoveSpns(context, {c.spn}), 4 - c.left.size()) << c.spn;
        EXPECT_EQ(listKeytab(context), c.left) << c.spn;
    }
}

}  // namespace
}  // namespace zorv
