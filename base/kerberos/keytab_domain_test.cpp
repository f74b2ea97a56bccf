#include <gmock/gmock.h>

#include <cstdlib>
#include <string>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/change_password.h"
#include "base/kerberos/keytab_writer.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/machine_credentials.h"
#include "base/kerberos/renewal_keytab.h"
#include "base/kerberos/salt.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/test_domain.h"
#include "base/kerberos/test_keytab.h"

namespace zorv {
namespace {

using testing::HasSubstr;

class KeytabInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() {
        inDirectory(R"END(
import ldb
sam.newcomputer("host1", service_principal_name_list=[
    "host/host1.corp.test", "host/host1", "HTTP/web.corp.test", "cifs/host1.corp.test"])
sam.enable_account("(sAMAccountName=host1$)")
sam.setpassword("(sAMAccountName=host1$)", "First.password", force_change_at_next_login=False)
sam.newuser("ann", "First.password")
sam.newuser("bob", "First.password")
age = ldb.Message(ldb.Dn(sam, "DC=corp,DC=test"))
age["minPwdAge"] = ldb.MessageElement("0", ldb.FLAG_MOD_REPLACE, "minPwdAge")
sam.modify(age))END");
    }

    void changePassword(const std::string& account, std::string_view from, std::string_view to) {
        const Logon logon = getCredentialsForPrincipal(context, account + "@CORP.TEST", from,
                                                       {.service = "kadmin/changepw"});
        ASSERT_EQ(logon.code, 0) << KerbMessage(logon.code, "logon");
        changeKrb5Password(context, *logon.creds, to);
    }

    static krb5_kvno versionOf(const std::string& account) {
        return static_cast<krb5_kvno>(std::stoi(
            inDirectory("print(sam.search(expression='(sAMAccountName=" + account +
                        ")', attrs=['msDS-KeyVersionNumber'])[0]['msDS-KeyVersionNumber'])")));
    }

    static std::string run(const std::string& command) {
        const int status = system((command + " >/tmp/output 2>&1").c_str());
        const std::string output = readFile("/tmp/output");
        EXPECT_EQ(status, 0) << command << ": " << output;
        return output;
    }

    KerberosContext context;
    const KerberosPrincipal computer = parsePrincipal(context, "host1$@CORP.TEST");
};

TEST_F(KeytabInDomain, ServesAllServicesAfterAPasswordChange) {
    const SpnList spns = {"host/host1.corp.test", "host/host1", "HTTP/web.corp.test",
                          "cifs/host1.corp.test"};
    const std::string readTickets = "kvno -k /etc/krb5.keytab " + joinStrings(spns, " ");
    const auto change = [&](std::string_view from, std::string_view to) {
        changePassword("host1$", from, to);
        // The enctypes that a host asks for, whatever they are worth.
        writeKrb5Keytab(context, to,
                        {.principal = computer,
                         .spns = spns,
                         .computerName = "host1$",
                         .kvno = versionOf("host1$"),
                         .enctypes = {1, 3, 23, 17, 18}});
    };
    change("First.password", "Second.password");
    run("kinit -k 'host1$'");
    run(readTickets);

    change("Second.password", "Third.password");
    // Those of before are good as long as they last.
    run(readTickets);
    for (const char* enctype : {"aes256-cts", "aes128-cts", "arcfour-hmac"})
        EXPECT_NO_THROW(getCredentialWithKeytab(context, computer, "", {enctype})) << enctype;
    run("kinit -k 'host1$'");
    run(readTickets);

    const std::string listed = run("klist -kte");
    for (const std::string& spn : spns) EXPECT_THAT(listed, HasSubstr(spn + "@CORP.TEST"));
    EXPECT_EQ(listKeytab(context).size(), 2 * 3 * (spns.size() + 1));
}

// The agent recovers from outdated keys only when it is told that the KDC has refused them.
TEST_F(KeytabInDomain, ReportsRefusedKeysAlsoWhenAConfiguredEnctypeHasNoKey) {
    const std::string usual = hostKeytabPath(), path = "/tmp/aes.keytab";
    writeKrb5Keytab(context, "Outdated.password",
                    {.principal = computer,
                     .computerName = "host1$",
                     .kvno = 2,
                     .enctypes = {ENCTYPE_AES256_CTS_HMAC_SHA1_96},
                     .keytabFile = path});
    Props().setProperty("quorad.krb5.keytab", path);
    krb5_error_code code = 0;
    try {
        getMachineCreds(context, computer, std::chrono::hours(1));
    } catch (const KerberosException& e) {
        code = e.rc();
    }
    Props().setProperty("quorad.krb5.keytab", usual);
    EXPECT_EQ(code, KRB5KDC_ERR_PREAUTH_FAILED) << kerberosErrorText(code);
}

// The salt that is used when no controller answers.
TEST_F(KeytabInDomain, KnowsTheSaltOfComputers) {
    EXPECT_EQ(GetSaltFromKDC(context, computer).salt, computerSalt("CORP.TEST", "host1"));
}

TEST_F(KeytabInDomain, RenewsTicketsOfUsers) {
    findUserSlot().fill([](const std::string& name) {
        ADObject user("CN=" + name + ",CN=Users,DC=corp,DC=test");
        user["sAMAccountName"] = name;
        user["_Uid"] = "1001";
        user["_Gid"] = "1002";
        return std::optional(user);
    });
    const std::string path = "/var/velmorix/renewal/keytab_1001";
    std::string password = "First.password";
    for (const std::string next : {"Second.password", "Third.password"}) {
        changePassword("bob", password, next);
        password = next;
        // The key version that is assumed stays the same.
        WriteInfiniteRenewalUserKeytab(context, "bob", password);
        for (const char* enctype : {"aes256-cts", "aes128-cts", "arcfour-hmac"})
            EXPECT_NO_THROW(getCredentialWithKeytab(
                context, parsePrincipal(context, "bob@CORP.TEST"), path, {enctype}));
        EXPECT_EQ(listKeytab(context, path).size(), 3u);
    }
    const auto attributes = FileReplacement::attributesOf(path, {});
    EXPECT_EQ(attributes.mode, 0600u);
    EXPECT_EQ(attributes.owner, 1001u);
    EXPECT_EQ(attributes.group, 1002u);
}

TEST_F(KeytabInDomain, TellsThatAPasswordBreaksThePolicy) {
    try {
        changePassword("ann", "First.password", "short");
        FAIL() << "accepted";
    } catch (const BaseException& e) {
        EXPECT_EQ(e.rc(), 1013);
    }
}

}  // namespace
}  // namespace zorv
