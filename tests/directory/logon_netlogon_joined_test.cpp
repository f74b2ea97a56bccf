// The logons in which a controller is asked over NETLOGON or SAMR.

#include "base/domains/ntlm_domain_map.h"
#include "base/gss/ntlm_responses.h"
#include "base/kerberos/windows_hashes.h"
#include "base/logon/prevalidation.h"
#include "base/logon/rpc_users.h"
#include "base/logon/service_logon.h"
#include "base/membership/apply_pac.h"
#include "base/smb/nt_status.h"
#include "base/smb/test_smb_server.h"
#include "base/tickets/s4u.h"
#include "base/tickets/ticket_pac.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"

namespace zorv {
namespace {

class Netlogon : public SampleAgentTest {
protected:
    static void SetUpTestSuite() { awaitSmbServer(); }

    LogonResult ntlmLogon(const std::string& name, const std::string& account,
                          const std::string& password = SAMPLE_PASSWORD) {
        const std::string challenge = "8 bytes!", noTargetInfo(4, '\0');
        const Shredder key = ntlmV2Hash(ntHash(Shredder(password)), account, "CORP");
        const NtlmV2Response response =
            genNtlmV2ResponseAndSessKey(key, challenge, NtlmNonces::generate(), noTargetInfo);
        m_lastResponse = response.ntResponse.view();
        return NetLogonSamLogon(name, challenge, response.ntResponse, 0);
    }

    // Its first 16 bytes would let a reader guess the password.
    std::string m_lastResponse;
};

TEST_F(Netlogon, FindsTheAccountThatAnNtlmLogonWasVerifiedFor) {
    // eve's account name is the Unix name of another account.
    withAccounts("user('mallory'); unix_user('eve', 15001, account_sid=sid('mallory'))");
    startAgent();
    ASSERT_EQ(findUserByName("eve").getString("sAMAccountName"), "mallory");
    const CapturedLog log("TRACE");
    EXPECT_EQ(ntlmLogon("bob", "bob", "Wrong.pass1").status, ntstatus::WRONG_PASSWORD);
    EXPECT_EQ(errorCodeOf([&] { ntlmLogon("nobody-here", "x"); }),
              static_cast<int>(ntstatus::NO_SUCH_USER));

    const LogonResult eve = ntlmLogon("eve@corp.test", "eve");
    ASSERT_EQ(eve.status, ntstatus::SUCCESS);
    for (const char* domain : {"", "CORP"})
        EXPECT_EQ(getNTLMUser("eve", domain, eve.validation).sid().toMSString(),
                  sidOfAccount("eve"));
    for (const char* other : {"bob", "nobody-here"})
        EXPECT_EQ(errorCodeOf([&] { getNTLMUser(other, "CORP", eve.validation); }),
                  result::NOT_FOUND);

    const LogonResult logon = ntlmLogon("bob", "bob");
    const ADObject bob = getNTLMUser("bob", "CORP", logon.validation);
    EXPECT_THAT(valuesIn(bob, "_groupSidList"), testing::Contains(sidOfAccount("company")));

    ASSERT_THAT(log.text(), testing::HasSubstr("LogonInfo params"));
    Texts secrets = secretsOf("bob");
    secrets.emplace_back(logon.userSessionKey.view());
    secrets.push_back(m_lastResponse.substr(0, 16));
    expectNoSecretsIn(log, secrets);
}

// The user's response contains the name, and a controller takes an empty name for its own domain.
TEST_F(Netlogon, SendsNoLogonWithoutTheNetbiosNameOfItsDomain) {
    startAgent();
    // The agent has started without a controller, and has not read the domains since.
    ntlmDomainMap().clear();
    EXPECT_EQ(ntlmLogon("bob", "bob").status, ntstatus::SUCCESS);

    ntlmDomainMap().addMap("twin.test", "CORP", NtlmNameSource::configuration);
    EXPECT_EQ(errorCodeOf([&] { ntlmLogon("bob", "bob"); }),
              static_cast<int>(winerror::NO_LOGON_SERVERS));
}

TEST_F(Netlogon, APasswordChangedOverSamrStopsWorkingOffline) {
    withAccounts(
        "policy('minPwdAge', 0); user('sara', 15002)\n"
        "change('sara', 'servicePrincipalName', 'preval/sara')");
    configure("quorad.prevalidate.allow.users: sara");
    startAgent();
    updateUserServiceTickets();
    ASSERT_EQ(logOnOffline("sara"), 0);

    const Shredder password("Changed.pass2"), oldHash = ntHash(Shredder(SAMPLE_PASSWORD));
    const Shredder newHash = ntHash(password);
    const CapturedLog log("TRACE");
    EXPECT_EQ(SamChangePasswordUser2(
                  {.user = "sara@corp.test",
                   .ntNewPassword = SamPwdBuffer(password, oldHash),
                   .ntVerifier = SamPwdVerifier(newHash.view().substr(0, 14), oldHash)}),
              ntstatus::SUCCESS);
    EXPECT_EQ(logOnOffline("sara"), result::SERVICE_TICKET_NOT_CACHED);
    EXPECT_EQ(logOn("sara", "Changed.pass2"), 0);
    expectNoSecretsIn(log, secretsOf("sara"));
    expectNoSecretsIn(log, secretsOf("sara", "Changed.pass2"));
}

TEST_F(Netlogon, ConfirmsPacsAsConfigured) {
    startAgent();
    const KerberosContext context = cloneAgentContext();
    const ADObject ann = findUserByName("ann");
    const KerberosTicket genuine = getS4U2Self(context, ann), forged = getS4U2Self(context, ann),
                         withoutPac = getS4U2Self(context, ann);
    // The server's signature doesn't cover the KDC's, so only a controller can notice this.
    const krb5_authdata& element = *forged->enc_part2->authorization_data[0];
    const std::string_view bytes(reinterpret_cast<char*>(element.contents), element.length);
    element.contents[bytes.find(verifiedPac(context, *forged)->KdcSignature.Signature)] ^= 1;
    withoutPac->enc_part2->authorization_data[0]->ad_type = 0;

    const auto outcomes = [&](const std::string& mode) {
        configure("krb5.pac.validation: " + mode);
        std::string text;
        for (const krb5_ticket* ticket : {&*genuine, &*forged, &*withoutPac}) {
            const int code = errorCodeOf([&] {
                const PacResult outcome = parsePACInfo(context, ann, *ticket, {}, defaultOps);
                text += outcome == PacResult::applied ? "applied " : "none ";
            });
            if (code) text += std::to_string(code) + " ";
        }
        return text;
    };
    EXPECT_EQ(outcomes("disabled"), "applied applied none ");
    EXPECT_EQ(outcomes("enabled"), "applied none none ");
    EXPECT_EQ(outcomes("enforced"), "applied 1042 1042 ");
    EXPECT_EQ(logOn("ann"), 0);
    goOffline();
    EXPECT_EQ(outcomes("enabled"), "applied applied none ");
    EXPECT_EQ(outcomes("enforced"), "1042 1042 1042 ");
}

}  // namespace
}  // namespace zorv
