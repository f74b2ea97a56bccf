#include <gmock/gmock.h>

#include "base/dns/test_daemon.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/ap_request.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/machine_credentials.h"
#include "base/kerberos/test_domain.h"
#include "base/kerberos/test_keytab.h"
#include "base/locate/startup.h"
#include "base/locate/thread_context.h"
#include "base/tickets/kpasswd_server.h"
#include "base/tickets/s4u.h"
#include "base/tickets/saved_ticket.h"
#include "base/tickets/ticket_pac.h"
#include "base/tickets/user_keys.h"
#include "base/tickets/verify_credentials.h"

namespace zorv {
namespace {

const std::string PASSWORD = "Sample.pass1", ANN = "ann@CORP.TEST", MACHINE_CACHE = "MEMORY:host";

template <class Call>
int codeOf(Call call) {
    try {
        call();
        return 0;
    } catch (const ZORVException& e) {
        return e.rc();
    }
}

class Tickets : public testing::Test {
protected:
    static void SetUpTestSuite() {
        startLocating();
        setJoinedDomain(JoinedDomain{.domain = "CORP.TEST", .ccacheName = MACHINE_CACHE});
        const KerberosContext context;
        getMachineCredsToCCache(context, MACHINE_CACHE, snameToPrincipal(context),
                                std::chrono::hours(1));
    }
    Tickets() {
        Props().reload();
        ann["sAMAccountName"] = "ann";
    }

    KerberosCreds annsTgt() {
        Logon logon = getCredentialsForPrincipal(context, ANN, PASSWORD);
        EXPECT_EQ(logon.code, 0);
        return std::move(logon.creds);
    }

    KerberosContext context;
    ADObject ann{"CN=ann,OU=Staff,DC=corp,DC=test"};
};

TEST_F(Tickets, CarryTheSamePacByPasswordAndByS4U2Self) {
    const auto byPassword = verifiedPac(context, *verifyCredentials(context, *annsTgt(), ANN));
    const auto forUser = verifiedPac(context, *getS4U2Self(context, ann));
    ASSERT_TRUE(byPassword && forUser);
    EXPECT_EQ(forUser->FullName, "Ann Archer");
    EXPECT_EQ(forUser->accountSid(), byPassword->accountSid());
    EXPECT_EQ(forUser->GroupSids, byPassword->GroupSids);

    const KerberosCCacheHolder cache = resolveCCache(context, MACHINE_CACHE);
    KerberosCCacheCursor cursor(context, cache);
    while (const krb5_creds* creds = cursor.next())
        EXPECT_NE(unparsePrincipal(context, creds->client), ANN);
}

TEST_F(Tickets, ProveNothingWhenTheKeytabCannotReadThem) {
    KerberosKeytab keytab(context, "/etc/other.keytab");
    addKey(context, keytab, "host/host1.corp.test", 1);
    keytab.commit();
    Props().setProperty("quorad.krb5.keytab", "/etc/other.keytab");
    EXPECT_THROW(verifyCredentials(context, *annsTgt(), ANN), KerberosException);
    Props().setProperty("krb5.verify.credentials", "false");
    EXPECT_FALSE(verifyCredentials(context, *annsTgt(), ANN));
}

TEST_F(Tickets, AreDelegatedToAllowedServicesOnly) {
    EXPECT_THROW(getS4U2Proxy(context, ann, "cifs/files.corp.test"), KerberosException);
    inDirectory(R"py(
sam.newuser("files", "Files.pass1")
sam.modify_ldif("""dn: CN=files,CN=Users,DC=corp,DC=test
changetype: modify
add: servicePrincipalName
servicePrincipalName: cifs/files.corp.test

dn: CN=host1,CN=Computers,DC=corp,DC=test
changetype: modify
replace: userAccountControl
userAccountControl: 16781312
-
add: msDS-AllowedToDelegateTo
msDS-AllowedToDelegateTo: cifs/files.corp.test
""")
)py");
    const KerberosCreds ticket = getS4U2Proxy(context, ann, "cifs/files.corp.test");

    const KerberosPrincipal service = parsePrincipal(context, "cifs/files.corp.test");
    KerberosKeytab keytab(context, "/etc/files.keytab");
    keytab.add(service, 0, ENCTYPE_ARCFOUR_HMAC,
               bytesOf(*deriveKey(context, ENCTYPE_ARCFOUR_HMAC, "Files.pass1", "")));
    const AcceptedApRequest accepted =
        acceptApRequest(context, textOf(*makeApRequest(context, *ticket)), service, keytab);
    EXPECT_EQ(unparsePrincipal(context, accepted.ticket->enc_part2->client), ANN);
}

TEST_F(Tickets, ComeFromAKeptKeyUntilItIsRefused) {
    const std::string bob = "bob@CORP.TEST";
    EXPECT_EQ(getKrb5CredsWithUserAuthInfo(context, bob).code, KRB5KRB_AP_ERR_NOKEY);
    // There is no key of the first configured enctype.
    for (const krb5_enctype enctype : {ENCTYPE_AES128_CTS_HMAC_SHA1_96, ENCTYPE_ARCFOUR_HMAC})
        saveUserAuthInfo(context, bob, enctype, PASSWORD, "", SaveKey::always);
    const Logon logon = getKrb5CredsWithUserAuthInfo(context, bob);
    ASSERT_EQ(logon.code, 0);
    EXPECT_TRUE(isTGT(*logon.creds));

    inDirectory(R"py(
sam.modify_ldif("dn: DC=corp,DC=test\nchangetype: modify\nreplace: lockoutThreshold\nlockoutThreshold: 9")
for password in "Other.pass1", "Other.pass2", "Other.pass3":
    sam.setpassword("sAMAccountName=bob", password)
)py");
    EXPECT_EQ(getKrb5CredsWithUserAuthInfo(context, bob).code, KRB5KDC_ERR_PREAUTH_FAILED);
    EXPECT_EQ(getKrb5CredsWithUserAuthInfo(context, bob).code, KRB5KRB_AP_ERR_NOKEY);
    EXPECT_EQ(inDirectory("print(sam.search(expression='sAMAccountName=bob')[0]['badPwdCount'])"),
              "1\n");
}

TEST_F(Tickets, ThatWereSavedTellTheRightPassword) {
    const ADObject host("CN=host1,CN=Computers,DC=corp,DC=test");
    const auto check = [&](const std::string& password) {
        return codeOf([&] { validateUserServiceTicket(context, "host1$", password, host); });
    };
    EXPECT_EQ(check("Machine.password"), result::SERVICE_TICKET_NOT_CACHED);
    host["_userSalt"] = "CORP.TESThosthost1.corp.test";
    const KerberosCreds issued = getS4Ucred(context, ann, MACHINE_CACHE);
    host["_userServiceTicket"] = textOf(issued->ticket);
    EXPECT_EQ(check("Machine.password"), 0);
    host["_ticketKeyHash"] = sessionKeyHash(*issued);
    EXPECT_EQ(check("Machine.password"), 0);
    EXPECT_EQ(check("machine.password"), result::INVALID_PASSWORD);
    EXPECT_EQ(check(""), result::INVALID_PASSWORD);

    // As if the ticket had been replaced on its way from the KDC.
    issued->keyblock.contents[0] ^= 1;
    host["_ticketKeyHash"] = sessionKeyHash(*issued);
    EXPECT_EQ(check("Machine.password"), result::INVALID_PASSWORD);
}

TEST_F(Tickets, ComeFromOnePasswordServerWhileItIsPinned) {
    const ScopedForcedKdc outer("corp.test", "dc9.corp.test");
    {
        const KPasswdServerPin pin("CORP.TEST");
        EXPECT_EQ(getForcedKdc("corp.test"), "dc1.corp.test");
    }
    EXPECT_EQ(getForcedKdc("corp.test"), "dc9.corp.test");
}

}  // namespace
}  // namespace zorv
