#include <dlfcn.h>

#include "base/binding/test_relay.h"
#include "base/directory/caches.h"
#include "base/kerberos/ap_request.h"
#include "base/kerberos/logon.h"
#include "base/locate/discovery.h"
#include "base/logon/change_password.h"
#include "base/logon/service_logon.h"
#include "base/membership/user_groups.h"
#include "safe/clock.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"

// Functions of the Kerberos library that its headers don't declare.
extern "C" krb5_error_code krb5_encrypt_tkt_part(krb5_context, const krb5_keyblock*, krb5_ticket*);
extern "C" krb5_error_code encode_krb5_ticket(const krb5_ticket*, krb5_data**);

namespace zorv {
namespace {

// When not empty, what this host's tickets say of the realms that they have come through.
std::string transited;

// Makes a ticket for this host look like one from Windows, which lists the realms, and never says
// that it has checked them.
void rewriteTicket(krb5_context context, krb5_creds& creds) {
    KerberosTicket ticket(context);
    checkKerberos(krb5_decode_ticket(&creds.ticket, ticket.out()), "decode");
    const KerberosKeytabHolder keytab = openKeytab(context);
    checkKerberos(krb5_server_decrypt_ticket_keytab(context, keytab, ticket), "decrypt");
    ticket->enc_part2->flags &= ~TKT_FLG_TRANSIT_POLICY_CHECKED;
    krb5_data& list = ticket->enc_part2->transited.tr_contents;
    free(list.data);
    list = dataOf(strdup(transited.c_str()));
    for (const KerberosKeytabEntry& entry : readKeytab(context, keytab)) {
        if (entry->vno != ticket->enc_part.kvno || entry->key.enctype != ticket->enc_part.enctype)
            continue;
        free(ticket->enc_part.ciphertext.data);
        checkKerberos(krb5_encrypt_tkt_part(context, &entry->key, ticket), "encrypt");
        ticket->enc_part.kvno = entry->vno;
        krb5_data* encoded = nullptr;
        checkKerberos(encode_krb5_ticket(ticket, &encoded), "encode");
        free(creds.ticket.data);
        creds.ticket = *encoded;
        free(encoded);
        return;
    }
    throw BaseException("The keytab lacks the ticket's key");
}

class PasswordLogon : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        olga = addForeignUser("olga");
        withAccounts(VS(R"py(
group("callers", LOCAL, "<SID=%1$s>")
unix_user("olga", 12001, "foreign:True", "upn:olga@other.test", account_sid="%1$s")
policy("lockoutThreshold", 3)
for name in "disabled", "moved", "locked", "expired", "stale", "renamed", "gone", "reborn", "typo":
    user(name)
user("former", 13201)
)py",
                        olga.c_str()));
    }

    static inline std::string olga;
};

TEST_F(PasswordLogon, GivesEachAccountItsCode) {
    startAgent();
    // The agent knows the accounts as they were before.
    for (const char* name :
         {"disabled", "moved", "locked", "expired", "stale", "renamed", "gone", "reborn", "former"})
        ASSERT_EQ(logOn(name), 0) << name;
    withAccounts(R"py(
change("disabled", "userAccountControl", 514)
change("moved", "userAccountControl", 514); sam.rename(dn("moved"), "CN=moved,CN=Users,DC=corp,DC=test")
change("expired", "accountExpires", 130000000000000000)
change("stale", "pwdLastSet", 0)
change("renamed", "sAMAccountName", "married"); change("renamed", "userPrincipalName", "married@corp.test")
change("former", "sAMAccountName", "latter"); change("former", "userPrincipalName", "latter@corp.test")
sam.deleteuser("gone"); sam.deleteuser("reborn"); user("reborn")
)py");
    const struct {
        std::string name, password;
        int code;
    } cases[] = {
        {"ann", SAMPLE_PASSWORD, 0},
        {"CORP\\ANN", SAMPLE_PASSWORD, 0},
        {"ann", "", result::INVALID_PASSWORD},
        {"typo", "Wrong.pass1", result::INVALID_PASSWORD},
        {"cy.cooper@corp.test", SAMPLE_PASSWORD, 0},
        {"disabled", SAMPLE_PASSWORD, result::ACCOUNT_DISABLED},
        {"moved", SAMPLE_PASSWORD, result::ACCOUNT_DISABLED},
        {"locked", "one", result::INVALID_PASSWORD},
        {"locked", "two", result::INVALID_PASSWORD},
        {"locked", "three", result::INVALID_PASSWORD},
        {"locked", SAMPLE_PASSWORD, result::ACCOUNT_LOCKED},
        {"expired", SAMPLE_PASSWORD, result::ACCOUNT_EXPIRED},
        {"stale", SAMPLE_PASSWORD, result::PASSWORD_EXPIRED},
        {"renamed", SAMPLE_PASSWORD, result::INVALID_USER},
        {"married", SAMPLE_PASSWORD, 0},
        {"gone", SAMPLE_PASSWORD, result::INVALID_USER},
        // The new account must not get the identity of the cached one.
        {"reborn", SAMPLE_PASSWORD, result::INVALID_USER},
        {"reborn", SAMPLE_PASSWORD, 0},
        // The account has a new name, and the user the old one.
        {"former", SAMPLE_PASSWORD, result::INVALID_USER},
        {"former", SAMPLE_PASSWORD, 0},
        {"olga@other.test", SAMPLE_PASSWORD, 0},
        {"olga@other.test", "Wrong.pass1", result::INVALID_PASSWORD},
    };
    for (const auto& c : cases)
        EXPECT_EQ(logOn(c.name, c.password), c.code) << c.name << " with " << c.password;
    EXPECT_EQ(withAccounts("print(values('typo', 'badPwdCount')[0].decode())"), Texts{"1"});
    EXPECT_THAT(valuesIn(findUserByName("olga"), "_groupSidList"),
                testing::Contains(sidOfAccount("callers")));
}

TEST_F(PasswordLogon, WorksBehindAOneWayTrust) {
    makeTrustOneWay();
    startAgent();
    for (const char* name : {"olga", "olga@other.test", "OTHER\\olga"}) {
        EXPECT_EQ(logOn(name, "Wrong.pass1"), result::INVALID_PASSWORD) << name;
        EXPECT_EQ(logOn(name), 0) << name;
        EXPECT_EQ(findUserByName(name).getString("_UnixName"), "olga") << name;
    }
    EXPECT_EQ(getNTLMUser("olga", "OTHER", {}).sid().toMSString(), olga);
    // The other forest's ann is not ours.
    EXPECT_EQ(getNTLMUser("ann", "OTHER", {}).getString("_UnixName"), "");
    EXPECT_EQ(logOn("nobody@other.test"), result::INVALID_USER);
    // Only the PAC tells her groups in her own domain.
    EXPECT_THAT(valuesIn(findUserByName("olga"), "_groupSidList"),
                testing::Contains(SID(olga).domainSID().toMSString() + "-513"));
}

TEST_F(PasswordLogon, BringsGroupsThatNoEarlierSearchReplaces) {
    makeTrustOneWay();
    startAgent();
    ASSERT_EQ(logOn("olga@other.test"), 0);
    // The copy from which the background has begun to look for the groups.
    const ADObject former = dcCache().fetch(cacheKey(findUserByName("olga")));
    former["_MembershipAcquired"] = wallSeconds() - 7200;
    const std::string newcomers = addForeignGroup("newcomers", "olga");
    ASSERT_EQ(logOn("olga@other.test"), 0);
    fetchGroups(former, defaultOps | CacheOps::forced);
    EXPECT_THAT(valuesIn(dcCache().fetch(cacheKey(former)), "_groupSidList"),
                testing::Contains(newcomers));
}

TEST_F(PasswordLogon, BehindAOneWayTrustKeepsWhatItHasStoredDuringALookUp) {
    makeTrustOneWay();
    startAgent();
    ASSERT_EQ(logOn("olga"), 0);
    const std::string joined = addForeignGroup("joined", "olga");
    ShiftedClock clock;
    logOnDuring([] { findUserByName("olga"); }, "olga", "hash", clock);
    const ADObject olga = findUserByName("olga");
    EXPECT_EQ(olga.getString("_passwordHash"), "hash");
    EXPECT_THAT(valuesIn(olga, "_groupSidList"), testing::Contains(joined));
}

TEST_F(PasswordLogon, BehindAOneWayTrustKeepsGroupsAlthoughALookUpHasSearchedForThem) {
    makeTrustOneWay();
    startAgent();
    ASSERT_EQ(logOn("olga"), 0);
    const std::string added = addForeignGroup("added", "olga");
    ShiftedClock clock;
    const auto searchAndLogOn = [&](const ADObject& user) {
        // As for the roles of a hierarchical zone.
        fetchGroups(user, CacheOps::read);
        // The logon finds a copy that is no later than `user`.
        clock.advance(std::chrono::seconds(-2));
        onOtherThread([] { findUserByName("olga"); });
        clock.advance(std::chrono::seconds(4));
        onOtherThread([] { EXPECT_EQ(logOn("olga"), 0); });
    };
    interruptLookUp([] { findUserByName("olga"); }, "olga", clock, searchAndLogOn);
    EXPECT_THAT(valuesIn(findUserByName("olga"), "_groupSidList"), testing::Contains(added));
}

// A key has the account's name at the time when the password was set.
TEST_F(PasswordLogon, CountsEachPasswordOnceAlthoughTheSaltHasChanged) {
    withAccounts("user('wed'); user('hashed')");
    startAgent();
    for (const char* name : {"wed", "hashed"}) ASSERT_EQ(logOn(name), 0);
    withAccounts(R"py(
change("wed", "sAMAccountName", "wife"); change("wed", "userPrincipalName", "wife@corp.test")
sam.setpassword("sAMAccountName=wife", "Changed.pass2")
# A password that is set by its hash leaves the account without AES keys.
sam.modify(ldb.Message.from_dict(sam, {"dn": dn("hashed"), "unicodePwd": values("hashed", "unicodePwd")},
                                 ldb.FLAG_MOD_REPLACE), ["local_oid:1.3.6.1.4.1.7165.4.3.9:1"])
)py");
    for (const char* count : {"1", "2"}) {
        EXPECT_EQ(logOn("wife", "Wrong.pass1"), result::INVALID_PASSWORD);
        EXPECT_EQ(withAccounts("print(values('wed', 'badPwdCount')[0].decode())"), Texts{count});
    }
    EXPECT_EQ(logOn("wife", "Changed.pass2"), 0);
    EXPECT_EQ(logOn("hashed"), 0);
}

TEST_F(PasswordLogon, TakesTicketsThatCameThroughAnyRealm) {
    startAgent();
    for (const char* path : {"ROOT.EXAMPLE", "EXAMPLE,ROOT.,TREE.TEST"}) {
        transited = path;
        EXPECT_EQ(logOn("olga@other.test"), 0) << path;

        KerberosContext context = cloneAgentContext();
        context.setGicCallback(gic_with_password_callback(Shredder(SAMPLE_PASSWORD)));
        MemoryCCache cache(context, parsePrincipal(context, "olga@OTHER.TEST"));
        const KerberosCreds ticket = getServiceTicket(
            context, cache, parsePrincipal(context, "host/host1.corp.test@CORP.TEST"));
        const KerberosData request = makeApRequest(context, *ticket);
        EXPECT_EQ(getKerberosUser(textOf(*request), "host").user.getString("_UnixName"), "olga");
        transited.clear();
    }
}

// By then the other controller has the change, and would refuse it as a repetition.
TEST_F(PasswordLogon, WorksAfterAChangeWhoseAnswerWasLost) {
    withAccounts("user('lost'); policy('minPwdAge', 0)");
    startAgent();
    const bool isFirst = getDCForDomain("corp.test", ServiceType::kpasswd).starts_with("dc1");
    const auto timeAtOther = [&] {
        return inDirectory(
            "for user in sam.search(expression='(sAMAccountName=lost)'): print(user['pwdLastSet'])",
            isFirst ? "DC2" : "DC1");
    };
    std::string before;
    while (before.empty()) before = timeAtOther();
    outputOf(
        "nft 'table ip kpasswd { chain out { type filter hook output priority 0; udp dport 464 "
        "reject; }; }'");
    int code;
    {
        Relay relay(isFirst ? "10.77.0.1" : "10.77.2.1", 464);
        std::jthread end;
        relay.rewriteMessages([&](const std::string&) {
            while (timeAtOther() == before) std::this_thread::yield();
            end = std::jthread([&] { relay.hangUp(); });
            return std::string();
        });
        code = errorCodeOf([] { changeUserPassword("lost", "Changed.pass2", SAMPLE_PASSWORD); });
    }
    outputOf("nft delete table ip kpasswd");
    EXPECT_EQ(code, 0);
    EXPECT_EQ(logOn("lost", "Changed.pass2"), 0);
}

TEST_F(PasswordLogon, GoesOnWithTheSecondController) {
    startAgent();
    ASSERT_EQ(logOn("bob"), 0);
    stopController("DC1");
    EXPECT_EQ(logOn("bob"), 0);
    stopController("DC2");
    EXPECT_EQ(logOn("bob"), result::NETWORK_ERROR);
}

}  // namespace
}  // namespace zorv

// Takes the place of the library's function, with which a client shows its ticket.
extern "C" krb5_error_code krb5_mk_req_extended(krb5_context context, krb5_auth_context* auth,
                                                krb5_flags options, krb5_data* data,
                                                krb5_creds* creds, krb5_data* request) {
    static const auto real =
        reinterpret_cast<decltype(&krb5_mk_req_extended)>(dlsym(RTLD_NEXT, "krb5_mk_req_extended"));
    if (!zorv::transited.empty() &&
        zorv::unparsePrincipal(context, creds->server).starts_with("host/host1"))
        zorv::rewriteTicket(context, *creds);
    return real(context, auth, options, data, creds, request);
}
