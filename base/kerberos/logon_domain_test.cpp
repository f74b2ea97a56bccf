/*
 * Runs logons against a live Samba domain whose controller is known only to the KDC slot. The
 * suite creates the accounts once, and each test gets a fresh context and list of controllers,
 * while changes to accounts and domain keys last for the later tests. Tickets are mostly proved by
 * use: a TGT goes into a memory cache and has to yield a service ticket for LDAP. The other tests
 * cover refusals, lockout, renewal through the callback, the owner of a cache file, GSS-API and
 * address binding. The tests overwrite files in /etc and change file owners, so they need root on
 * a disposable system.
 */
#include "base/kerberos/logon.h"

#include <gmock/gmock.h>
#include <gssapi/gssapi_krb5.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/addresses.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/test_domain.h"
#include "base/system/windows_errors.h"

namespace zorv {
namespace {

using testing::HasSubstr;
using namespace std::string_literals;

// Must match the password that the script in `SetUpTestSuite` gives to the accounts.
constexpr const char* PASSWORD = "Passw0rd.2";
// Active Directory salts a user's AES keys with the upper-case realm followed by the account name,
// here CORP.TEST and ann. The tests derive keys with it and compare it with the salt from the KDC.
constexpr const char* SALT = "CORP.TESTann";
constexpr const char* CONTROLLER = "10.77.0.1";

// No file and no DNS server knows the controller: it is found through the slot alone.
class LogonInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // Opening the files for writing empties them, which removes the realms and name servers
        // the library could otherwise use.
        std::ofstream("/etc/krb5.conf").close();
        std::ofstream("/etc/resolv.conf").close();
        // Each account stands for one outcome: "expired" must change its password at the next
        // logon, "disabled" is switched off, and "careless" is there to be locked. The lockout
        // threshold of 3 is what `CountsAWrongPasswordOnce` counts against.
        inDirectory(R"END(
import ldb
for name in "ann", "careless", "disabled", "expired":
    sam.newuser(name, "Passw0rd.2", force_password_change_at_next_login_req=name == "expired")
sam.disable_account("(sAMAccountName=disabled)")
limit = ldb.Message(ldb.Dn(sam, "DC=corp,DC=test"))
limit["lockoutThreshold"] = ldb.MessageElement("3", ldb.FLAG_MOD_REPLACE, "lockoutThreshold")
sam.modify(limit))END");
    }

    LogonInDomain() {
        // The lambda reads `controllers` on each call, so a test can change the list between
        // logons. It holds `this`, and therefore the destructor must empty the slot before the
        // fixture is gone.
        locateKdcSlot().fill([this](const std::string&, KdcService) { return controllers; });
    }
    ~LogonInDomain() override { locateKdcSlot().fill({}); }

    Logon logOn(const std::string& user, std::string_view password,
                const LogonRequest& request = {}) {
        return getCredentialsForPrincipal(context, user + "@CORP.TEST", password, request);
    }

    // No test that calls this sets a callback for new TGTs, so the service ticket can come only
    // from the TGT passed in.
    void expectServiceTicketFor(const KerberosCreds& tgt) {
        ASSERT_TRUE(isTGT(*tgt));
        MemoryCCache cache(context, ann);
        cache.store(*tgt);
        const KerberosCreds ticket = getServiceTicket(context, cache, ldap);
        EXPECT_EQ(unparsePrincipal(context, ticket->server), "ldap/dc1.corp.test@CORP.TEST");
    }

    std::vector<KdcServer> controllers{{CONTROLLER}};
    // Must be declared before the two principals, which are parsed with it.
    KerberosContext context;
    const KerberosPrincipal ann = parsePrincipal(context, "ann@CORP.TEST");
    const KerberosPrincipal ldap = parsePrincipal(context, "ldap/dc1.corp.test@CORP.TEST");
};

TEST_F(LogonInDomain, GetsTicketsForAPassword) {
    const Logon logon = logOn("ann", PASSWORD);
    ASSERT_EQ(logon.code, 0) << KerbMessage(logon.code, "logon");
    EXPECT_EQ(logon.creds->keyblock.enctype, ENCTYPE_AES256_CTS_HMAC_SHA1_96);
    EXPECT_EQ(logon.salt, SALT);
    ASSERT_TRUE(logon.passwordExpiresIn);
    // The domain's default maximum password age is 42 days, or 3,628,800 seconds. The hour of
    // tolerance covers the time since the account was created.
    EXPECT_NEAR(logon.passwordExpiresIn->count(), 42 * 86400, 3600);
    expectServiceTicketFor(logon.creds);
}

TEST_F(LogonInDomain, GetsTicketsForAKey) {
    // AES128 differs from the AES256 that a password logon ends up with, so this also shows that
    // the request follows the enctype of the key. The password is left empty because it isn't used
    // when a key is given.
    const KerberosKeyblock key =
        deriveKey(context, ENCTYPE_AES128_CTS_HMAC_SHA1_96, PASSWORD, SALT);
    const Logon logon = logOn("ann", "", {.key = key.get()});
    ASSERT_EQ(logon.code, 0) << KerbMessage(logon.code, "logon");
    expectServiceTicketFor(logon.creds);

    const KerberosKeyblock wrong = deriveKey(context, ENCTYPE_AES128_CTS_HMAC_SHA1_96, "no", SALT);
    EXPECT_EQ(logOn("ann", "", {.key = wrong.get()}).code, KRB5KDC_ERR_PREAUTH_FAILED);
}

TEST_F(LogonInDomain, GetsTicketsForAKeytab) {
    const KerberosKeyblock key =
        deriveKey(context, ENCTYPE_AES256_CTS_HMAC_SHA1_96, PASSWORD, SALT);
    KerberosKeytabHolder keytab(context);
    krb5_keytab_entry entry{};
    entry.principal = ann;
    entry.key = *key;
    ASSERT_EQ(krb5_kt_resolve(context, "FILE:/etc/ann.keytab", keytab.out()), 0);
    ASSERT_EQ(krb5_kt_add_entry(context, keytab, &entry), 0);

    // Single DES and the unknown name are skipped, and AES256 alone is left to match the key in
    // the file. With "rot13" alone nothing is left, and the call throws.
    expectServiceTicketFor(getCredentialWithKeytab(context, ann, "/etc/ann.keytab",
                                                   {"des-cbc-md5", "aes256-cts", "rot13"}));
    EXPECT_THROW(getCredentialWithKeytab(context, ann, "/etc/ann.keytab", {"rot13"}),
                 KerberosException);
    EXPECT_THROW(getCredentialWithKeytab(context, ann, "/etc/none.keytab", {"aes256-cts"}),
                 KerberosException);
}

// The expired account shows the order of the KDC's checks: with a wrong password it reports the
// password, and only the right one reveals the expiry. The last two rows differ in whether a
// controller is named: nothing answers as a KDC on port 9, while an empty list leaves the realm
// unresolved.
TEST_F(LogonInDomain, TellsWhyThereIsNoTicket) {
    const struct {
        const char *user, *password;
        std::vector<KdcServer> controllers;
        krb5_error_code code;
        const char* status;
    } cases[] = {
        {"ann", "wrong", {{CONTROLLER}}, KRB5KDC_ERR_PREAUTH_FAILED, ""},
        {"expired", PASSWORD, {{CONTROLLER}}, KRB5KDC_ERR_KEY_EXP, "password must be changed"},
        {"expired", "wrong", {{CONTROLLER}}, KRB5KDC_ERR_PREAUTH_FAILED, ""},
        {"disabled", PASSWORD, {{CONTROLLER}}, KRB5KDC_ERR_CLIENT_REVOKED, "disabled"},
        {"nobody", PASSWORD, {{CONTROLLER}}, KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN, ""},
        {"ann", PASSWORD, {{CONTROLLER, 9}}, KRB5_KDC_UNREACH, ""},
        {"ann", PASSWORD, {}, KRB5_REALM_CANT_RESOLVE, ""},
    };
    for (const auto& c : cases) {
        controllers = c.controllers;
        const Logon logon = logOn(c.user, c.password);
        EXPECT_EQ(logon.code, c.code)
            << c.user << " " << c.password << ": " << KerbMessage(logon.code, "logon");
        // An empty `status` in the table matches any text, so those rows check the code alone.
        EXPECT_THAT(logon.status ? winErrorToString(logon.status) : "", HasSubstr(c.status))
            << c.user;
    }
}

// Three of them lock the account.
TEST_F(LogonInDomain, CountsAWrongPasswordOnce) {
    // Two wrong tries stay below the threshold of 3. If each logon counted twice, they would make
    // 4, and the right password below would already be refused.
    for (int tries = 1; tries <= 2; ++tries)
        EXPECT_EQ(logOn("careless", "wrong").code, KRB5KDC_ERR_PREAUTH_FAILED);
    EXPECT_EQ(logOn("careless", PASSWORD).code, 0);
    // The successful logon has reset the count, so it takes three more failures to lock the
    // account. After that even the right password gets KRB5KDC_ERR_CLIENT_REVOKED.
    for (int tries = 1; tries <= 3; ++tries)
        EXPECT_EQ(logOn("careless", "wrong").code, KRB5KDC_ERR_PREAUTH_FAILED);
    EXPECT_EQ(logOn("careless", PASSWORD).code, KRB5KDC_ERR_CLIENT_REVOKED);
}

TEST_F(LogonInDomain, RenewsTheTicketGrantingTicketByItself) {
    MemoryCCache cache(context, ann);
    // The cache is empty and the context has no callback yet, so there is nowhere to get a TGT
    // from.
    EXPECT_THROW(getServiceTicket(context, cache, ldap), KerberosException);

    context.setGicCallback(gic_with_password_callback(Shredder(PASSWORD)));
    // The clone has to carry the callback along. The TGT it obtains lands in the shared cache,
    // where the original context finds it.
    KerberosContext copy = context.clone();
    getServiceTicket(copy, cache, ldap);
    EXPECT_TRUE(validTgt(context, cache));

    // After a break-in the domain's key is changed until no KDC knows the old TGTs any more.
    MemoryCCache outdated(context, ann);
    // This TGT is still within its lifetime when the domain's key changes, so its times alone
    // don't show that it is useless. The call below succeeds only if the refused ticket is
    // replaced through the callback.
    outdated.store(*logOn("ann", PASSWORD).creds);
    inDirectory(
        "import samba.upgradehelpers as helpers\n"
        "for _ in range(4): helpers.update_krbtgt_account_password(sam)");
    getServiceTicket(context, outdated, ldap);

    context.setGicCallback(gic_with_password_callback(Shredder("wrong")));
    MemoryCCache other(context, ann);
    try {
        getServiceTicket(context, other, ldap);
        FAIL() << "a ticket for a wrong password";
    } catch (const KerberosException& e) {
        // The code from the callback must reach the caller unchanged, so that a wrong password can
        // be told from other failures.
        EXPECT_EQ(e.rc(), KRB5KDC_ERR_PREAUTH_FAILED);
    }
}

TEST_F(LogonInDomain, GivesNoNewTicketToWhoeverHasTakenTheCachesName) {
    const std::string path = "/tmp/krb5cc_0";
    // Creates an empty file, which is then given to user 1000 as if that user had taken the name
    // first.
    std::ofstream{path};
    ASSERT_EQ(chown(path.c_str(), 1000, 1000), 0);
    context.setGicCallback(gic_with_password_callback(Shredder(PASSWORD)));
    EXPECT_THROW(openWithServiceTicket(context, "FILE:" + path, ldap, "ann@CORP.TEST"),
                 BaseException);
    // Throwing is not enough: no TGT may have been written to the other user's file either.
    EXPECT_FALSE(hasValidTgt(context, path));

    ASSERT_EQ(chown(path.c_str(), 0, 0), 0);
    // The file is still empty and names no principal, so the new TGT is for the last argument,
    // `lastOwner`.
    openWithServiceTicket(context, "FILE:" + path, ldap, "ann@CORP.TEST");
    EXPECT_TRUE(hasValidTgt(context, path));
    unlink(path.c_str());
}

// GSS-API makes a library context of its own, which finds no controller.
TEST_F(LogonInDomain, HandsServiceTicketsToGss) {
    MemoryCCache cache(context, ann);
    cache.store(*logOn("ann", PASSWORD).creds);
    // The service ticket has to be in the cache before GSS-API starts, as it could not fetch one
    // itself.
    getServiceTicket(context, cache, ldap);

    OM_uint32 minor = 0;
    gss_cred_id_t credential = nullptr;
    ASSERT_EQ(gss_krb5_import_cred(&minor, cache, nullptr, nullptr, &credential), GSS_S_COMPLETE);
    std::string text = "ldap/dc1.corp.test@CORP.TEST";
    gss_buffer_desc buffer{text.size(), text.data()};
    gss_name_t name = nullptr;
    ASSERT_EQ(gss_import_name(&minor, &buffer, GSS_KRB5_NT_PRINCIPAL_NAME, &name), GSS_S_COMPLETE);
    gss_ctx_id_t security = nullptr;
    gss_buffer_desc token{};
    // Mutual authentication makes the initiator wait for the service's reply, so the first call
    // yields a token and GSS_S_CONTINUE_NEEDED rather than completion.
    EXPECT_EQ(gss_init_sec_context(&minor, credential, &security, name, nullptr, GSS_C_MUTUAL_FLAG,
                                   0, nullptr, nullptr, nullptr, &token, nullptr, nullptr),
              GSS_S_CONTINUE_NEEDED)
        << KerbMessage(static_cast<krb5_error_code>(minor), "gss");
    EXPECT_GT(token.length, 0u);
    gss_release_buffer(&minor, &token);
    gss_delete_sec_context(&minor, &security, nullptr);
    gss_release_name(&minor, &name);
    gss_release_cred(&minor, &credential);
}

TEST_F(LogonInDomain, BindsTicketsToAddresses) {
    Props().setProperty("quorad.krb5.use.addresses", "true");
    // The list mixes an address, a NetBIOS name after a space, and a host that can't be resolved.
    // The last must not spoil the others.
    Props().setProperty("quorad.krb5.extra_addresses", "10.1.2.3, netbios:HOST7,no.such.host");
    const Logon logon = logOn("ann", PASSWORD);
    // Done before the assertions, which may leave the test early. The extra addresses can stay, as
    // they are read only while this switch is on.
    Props().deleteProperty("quorad.krb5.use.addresses");
    ASSERT_EQ(logon.code, 0) << KerbMessage(logon.code, "logon");
    ASSERT_TRUE(logon.creds->addresses);
    std::vector<std::string> addresses;
    for (krb5_address** address = logon.creds->addresses; *address; ++address)
        addresses.emplace_back(reinterpret_cast<char*>((*address)->contents), (*address)->length);
    EXPECT_THAT(addresses, testing::IsSupersetOf({"\x0a\x4d"s
                                                  "\0\2"s,
                                                  "\x0a\1\2\3"s, "HOST7           "s}));
}

}  // namespace
}  // namespace zorv
