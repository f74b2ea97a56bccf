#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/dns/test_daemon.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/host/libtdb.h"
#include "base/host/protected_credential.h"
#include "base/host/samba_interop.h"
#include "base/kerberos/context.h"
#include "base/kerberos/keytab.h"
#include "safe/descriptor.h"

namespace zorv {
namespace {

using testing::HasSubstr;

class Secrets : public testing::Test {
protected:
    Secrets() {
        outputOf("rm -f /etc/krb5.keytab /var/velmorix/*.cred");
        saveSetting("domain", "corp.test", SettingAccess::open);
        saveSetting("prew2k.host", "host1", SettingAccess::open);
    }

    // The key consists of one character.
    static void addKey(const std::string& principal, krb5_kvno kvno, krb5_enctype enctype,
                       char key) {
        const KerberosContext context;
        KerberosKeytab keytab(context);
        const size_t size = enctype == ENCTYPE_AES256_CTS_HMAC_SHA1_96 ? 32 : 16;
        keytab.add(parsePrincipal(context, principal + "@CORP.TEST"), kvno, enctype,
                   std::string(size, key));
        keytab.commit();
    }

    static std::string readBack() {
        ProtectedCredential credential("httpproxy");
        credential.readFile(false);
        return credential.userName() + ":" + credential.getSecret()->c_str();
    }

    static void installSamba(const std::string& configuration) {
        outputOf(
            "rm -rf /tmp/private; mkdir -p /tmp/private /etc/samba;"
            "install -D -t /opt/velmora/bin $SOURCE/partners/standins/samba_info.sh");
        writeFile("/etc/samba/smb.conf",
                  "[global]\nprivate dir = /tmp/private\nworkgroup = corp\n" + configuration);
    }
};

TEST_F(Secrets, AreSealedWithTheMachinesOwnKey) {
    addKey("HTTP/web", 3, ENCTYPE_AES256_CTS_HMAC_SHA1_96, 's');
    addKey("host1$", 3, ENCTYPE_ARCFOUR_HMAC, 'r');
    addKey("host1$", 3, ENCTYPE_AES256_CTS_HMAC_SHA1_96, 'm');
    addKey("nfs/web", 9, ENCTYPE_AES256_CTS_HMAC_SHA1_96, 'n');
    ProtectedCredential credential("httpproxy");
    EXPECT_THROW(credential.writeFile(), CredApiException);
    credential.setCred("proxy", "hunter2");
    credential.writeFile();

    EXPECT_THAT(outputOf("openssl asn1parse -inform DER -in " + credential.path()),
                testing::MatchesRegex(".*SEQUENCE.*OCTET STRING +:proxy\n.*INTEGER +:03\n"
                                      ".*INTEGER +:12\n.*OCTET STRING.*"));
    EXPECT_THAT(readFile(credential.path()), testing::Not(HasSubstr("hunter2")));
    EXPECT_EQ(outputOf("stat -c %a " + credential.path()), "600\n");
    EXPECT_EQ(readBack(), "proxy:hunter2");

    addKey("host1$", 4, ENCTYPE_AES128_CTS_HMAC_SHA1_96, '4');
    credential.reseal();
    outputOf("rm /etc/krb5.keytab");
    addKey("host1$", 4, ENCTYPE_AES128_CTS_HMAC_SHA1_96, '4');
    EXPECT_THROW(readBack(), CredApiException);
    credential.writeFile();
    EXPECT_EQ(readBack(), "proxy:hunter2");
}

TEST_F(Secrets, AreNotReadFromDoubtfulFiles) {
    addKey("host1$", 3, ENCTYPE_ARCFOUR_HMAC, 'r');
    ProtectedCredential credential("httpproxy");
    credential.setCred("proxy", "");
    credential.writeFile();
    EXPECT_EQ(readBack(), "proxy:");
    EXPECT_THROW(credential.readFile(false), AlreadyException);

    {
        const Descriptor writer(open(credential.path().c_str(), O_WRONLY | O_CLOEXEC));
        struct flock whole {};
        whole.l_type = F_WRLCK;
        ASSERT_EQ(fcntl(writer, F_OFD_SETLK, &whole), 0);
        EXPECT_THROW(readBack(), CredApiException);
    }
    const std::string bytes = readFile(credential.path());
    for (size_t size = 0; size < bytes.size(); ++size) {
        writeFile(credential.path(), bytes.substr(0, size));
        EXPECT_THROW(readBack(), CredApiException) << size;
    }
    outputOf("chown 1000 " + credential.path());
    EXPECT_THROW(readBack(), FileSecurityException);
    credential.cleanup();
    credential.cleanup();
    EXPECT_FALSE(credential.getSecret());
}

TEST_F(Secrets, GoOnlyToASambaThatSharesTheAccount) {
    using enum SambaJoinStatus;
    EXPECT_EQ(SambaInterop("CORP.TEST", "host1").joinStatus(), notInstalled);
    const std::pair<const char*, SambaJoinStatus> cases[] = {
        {"realm = corp.test\nnetbios name = host1\n", notJoined},
        {"security = ads\nrealm = other.test\nnetbios name = host1\n", otherDomain},
        {"security = ads\nrealm = corp.test\nnetbios name = files\n", otherAccount},
        {"server role = standalone server\nrealm = corp.test\n", notJoined},
        {"server role = member server\nrealm = corp.test\nnetbios name = host1\n", sharedAccount},
        {"security = ads\nrealm = corp.test\nnetbios name = Host1\n", sharedAccount},
    };
    const std::string password(200, 'p');
    for (const auto& [configuration, status] : cases) {
        installSamba(configuration);
        const SambaInterop samba("CORP.TEST", "host1");
        EXPECT_EQ(samba.joinStatus(), status) << configuration;
        EXPECT_THROW(samba.getPassword(), IOException);
        samba.syncPassword(password);
    }
    const SambaInterop samba("CORP.TEST", "host1");
    EXPECT_EQ(samba.getPassword().view(), password);
    EXPECT_EQ(outputOf("tdbdump -k SECRETS/MACHINE_PASSWORD/CORP /tmp/private/secrets.tdb"),
              password + "\\00");
    EXPECT_EQ(
        LibTdb("libtdb.so.1").traverse("/tmp/private/secrets.tdb", [](auto, auto) { return true; }),
        3);
    for (const char* next : {"next", "next"}) samba.setPassword(next);
    EXPECT_EQ(outputOf("tdbdump -k SECRETS/MACHINE_PASSWORD.PREV/CORP /tmp/private/secrets.tdb"),
              password + "\\00");
    EXPECT_EQ(SambaInterop::findSmbD(""), SambaInterop::SmbD::found);

    Props().loadText("samba.libtdb.path: /nowhere\n");
    EXPECT_THROW(samba.setPassword("x"), IOException);
    Props().loadText("quorad.samba.sync: no\n");
    EXPECT_EQ(SambaInterop("CORP.TEST", "host1").joinStatus(), disabled);
}

TEST(TdbFiles, HoldSingleValues) {
    const LibTdb tdb("libtdb.so.1");
    for (const char* value : {"old", "new"}) tdb.write("/tmp/single.tdb", "key", value);
    EXPECT_EQ(outputOf("tdbdump -k key /tmp/single.tdb"), "new");
    EXPECT_EQ(tdb.read("/tmp/single.tdb", "key").view(), "new");
    EXPECT_THROW(tdb.read("/tmp/single.tdb", "other"), IOException);
}

}  // namespace
}  // namespace zorv
