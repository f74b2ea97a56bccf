#include <gmock/gmock.h>

#include <filesystem>

#include "base/binding/test_relay.h"
#include "base/dns/test_clock.h"
#include "base/foundation/encoding.h"
#include "base/foundation/files.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/host/health.h"
#include "base/kerberos/ap_request.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/test_domain.h"
#include "base/locate/network_state.h"
#include "base/rpc/netlogon_credentials.h"
#include "base/rpc/netlogon_service.h"
#include "base/rpc/smb_session.h"
#include "base/rpc/test_logon.h"
#include "base/rpc/test_refusal.h"
#include "base/smb/test_messages.h"
#include "base/smb/test_smb_server.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

const std::string DC1 = "dc1.corp.test";

uint32_t logOn(const std::string& user, const std::string& password = SAMPLE_PASSWORD) {
    return NetLogonSamLogon(clientLogon(user, password).logon).status;
}

std::string attributeOf(const std::string& account, const std::string& name) {
    return inDirectory("print(sam.search(expression='(sAMAccountName=" + account + ")', attrs=['" +
                       name + "'])[0]['" + name + "'][0], end='')");
}

unsigned channelsSetUp() { return networkState().getDCStat(DC1).successes; }

// The KERB_VERIFY_PAC_REQUEST for the PAC in a ticket of ann for this host.
std::string pacRequest() {
    KerberosContext context;
    const Logon logon = getCredentialsForPrincipal(context, "ann@CORP.TEST", SAMPLE_PASSWORD,
                                                   {.service = "host/host1.corp.test"});
    const KerberosTicket ticket = readOwnApRequest(
        context, textOf(*makeApRequest(context, *logon.creds)), openKeytab(context));
    KerberosHandle<krb5_authdata**, krb5_free_authdata> found(context);
    krb5_find_authdata(context, ticket->enc_part2->authorization_data, nullptr,
                       KRB5_AUTHDATA_WIN2K_PAC, found.out());
    KerberosHandle<krb5_pac, krb5_pac_free> pac(context);
    checkKerberos(krb5_pac_parse(context, found[0]->contents, found[0]->length, pac.out()), "PAC");
    // Each begins with the type of its checksum.
    KerberosData server(context), kdc(context);
    krb5_pac_get_buffer(context, pac, KRB5_PAC_SERVER_CHECKSUM, server.out());
    krb5_pac_get_buffer(context, pac, KRB5_PAC_PRIVSVR_CHECKSUM, kdc.out());
    NetBuf request;
    for (const uint32_t word : {3U, server->length - 4, readUint32LE(kdc->data), kdc->length - 4})
        request.putUint32(word);
    request.putBytes(textOf(*server).substr(4));
    request.putBytes(textOf(*kdc).substr(4));
    return std::string(request.data());
}

class RpcInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() {
        actAsJoinedHost();
        inDirectory(R"END(
sam.modify_ldif("""dn: DC=corp,DC=test
changetype: modify
replace: lockoutThreshold
lockoutThreshold: 3
-
replace: minPwdAge
minPwdAge: 0

dn: CN=dee,OU=Staff,DC=corp,DC=test
changetype: modify
replace: profilePath
profilePath: """ + "p" * 6000 + "end"))END");
        awaitSmbServer();
    }
    void TearDown() override {
        for (const auto& [key, value] : Props().getMap("quorad.netlogon"))
            Props().deleteProperty(key);
        ReleaseNetLogonConnection();
    }
};

TEST_F(RpcInDomain, AnswersNetworkLogonsOnOneSealedChannel) {
    const ClientLogon ann = clientLogon("ann");
    const LogonResult result = NetLogonSamLogon(ann.logon);
    EXPECT_EQ(result.status, 0u);
    EXPECT_EQ(result.userSessionKey, ann.sessionKey);
    EXPECT_THAT(result.validation, HasSubstr(utf8ToUtf16Buffer("Ann Archer")));
    EXPECT_EQ(NetBuf(result.validation).getUint16At(16), VALIDATION_SAM_INFO2);
    EXPECT_EQ(GetNetLogonChannelInfo().value().description,
              "Tranport: RPC over SMB; Security Provider: NetLogon (aka SChannel)");
    // The flags of the channel that the controller knows. The first one means secure RPC.
    EXPECT_EQ(outputOf(getenv("ON_DC1") + std::string(R"( /usr/bin/python3 -c 'import tdb
channel = tdb.Tdb("/mnt/private/schannel_store.tdb")[b"SECRETS/SCHANNEL/HOST1\0"]
print("%x" % int.from_bytes(channel[:4], "little"), end="")')")),
              "4117ffff");

    const unsigned channels = channelsSetUp();
    Props().setValueList("quorad.netlogon.benign.errors", {"0xC0000234"});
    EXPECT_EQ(logOn("bob", "wrong"), ntstatus::WRONG_PASSWORD);
    EXPECT_EQ(attributeOf("bob", "badPwdCount"), "1");
    EXPECT_EQ(logOn("nobody"), ntstatus::NO_SUCH_USER);
    logOn("bob", "wrong");
    logOn("bob", "wrong");
    EXPECT_EQ(logOn("bob"), ntstatus::ACCOUNT_LOCKED_OUT);

    // What a client sends can't break the channel.
    NetworkLogon odd = ann.logon;
    for (const size_t size : {23, 5000, 70'000}) {
        odd.ntResponse = Shredder(size, 'x');
        EXPECT_EQ(NetLogonSamLogon(odd).status, ntstatus::INVALID_PARAMETER) << size;
    }
    odd.ntResponse = Shredder(101, 'x');
    EXPECT_NE(NetLogonSamLogon(odd).status, 0u);
    EXPECT_EQ(logOn("ann"), 0u);
    EXPECT_EQ(channelsSetUp(), channels);
    EXPECT_EQ(networkState().getDCStat(DC1).failures, 0u);
}

TEST_F(RpcInDomain, KnowsASessionKeyFromTheChallengesAlone) {
    const std::string client = "client's", server = "server's";
    const NetLogonCredentials credentials(getHostKeytabEntry(false).key, client, server);
    EXPECT_EQ(sessionKeyFromKeytab(client, server), credentials.sessionKey());
}

TEST_F(RpcInDomain, ConfirmsOnlyAGenuinePac) {
    std::string request = pacRequest();
    EXPECT_EQ(NetLogonValidatePac("CORP.TEST", request), 0u);
    request.back() ^= 1;
    EXPECT_EQ(NetLogonValidatePac("CORP.TEST", request), ntstatus::LOGON_FAILURE);
    EXPECT_EQ(NetLogonSamLogonGenericInfo("kerberos", "CORP.TEST", request).status,
              ntstatus::INVALID_PARAMETER);
}

TEST_F(RpcInDomain, SendsAWrongPasswordOnceAlsoWhenTheReplyIsLost) {
    ShiftedClock clock;
    Relay relay("10.77.0.1", 445);
    ASSERT_EQ(logOn("dee"), 0u);
    // A channel that was closed while it was idle costs no logon.
    relay.hangUp();
    clock.advance(1s);
    ASSERT_EQ(logOn("dee"), 0u);

    relay.rewriteMessages([isDone = false](std::string message) mutable {
        constexpr size_t INTERIM_ANSWER_SIZE = 77;
        if (isDone || message.size() == INTERIM_ANSWER_SIZE) return message;
        isDone = attributeOf("dee", "badPwdCount") != "0";
        if (isDone) message.back() ^= 1;
        return message;
    });
    EXPECT_EQ(logOn("dee", "wrong"), ntstatus::UNEXPECTED_NETWORK_ERROR);
    EXPECT_EQ(attributeOf("dee", "badPwdCount"), "1");
    EXPECT_EQ(logOn("dee"), 0u);
}

TEST_F(RpcInDomain, ReplacesAConnectionThatAFirewallHasForgotten) {
    ShiftedClock clock;
    ASSERT_EQ(logOn("ann"), 0u);
    clock.advance(1s);
    outputOf(
        "nft 'add table ip firewall; add chain ip firewall out { type filter hook output priority "
        "0; }'; ss -Htn dst 10.77.0.1:445 | awk '{ sub(/.*:/, \"\", $4); print $4 }' | while read "
        "port; do nft add rule ip firewall out tcp sport $port drop; done");
    EXPECT_EQ(NetLogonSamLogon(clientLogon("ann").logon, Deadline::after(20s)).status, 0u);
    outputOf("nft delete table ip firewall");
}

// Samba sends such a reply in two messages when it is as long as the client allows.
TEST_F(RpcInDomain, TakesALongReplyFromAnSmb1ServerWithSmallMessages) {
    restartDc1("server min protocol = NT1\nmax xmit = 4356");
    Props().setProperty("smb.negotiate.smb2", "no");
    EXPECT_EQ(logOn("dee"), 0u);
    Props().deleteProperty("smb.negotiate.smb2");
}

// The controller then encrypts and decrypts the secrets in our calls with the other channel's key.
TEST_F(RpcInDomain, NoticesThatAnotherProcessHasSetUpAChannel) {
    ShiftedClock clock;
    const auto replaceChannel = [&] {
        SMBClient client({.server = DC1,
                          .share = "IPC$",
                          .credential = RPCParams::initFromAgent(DC1, "corp.test").credential});
        NetLogon other(std::make_unique<SMBRPCTransport>(client, "\\NetLogon"));
        other.bindEndPoint("NETLOGON");
        other.logon(DC1, "HOST1", getHostKeytabEntry(false).key, 0x4017FFFF,
                    NetLogon::Authenticate::version2);
        clock.advance(1s);
    };
    const ClientLogon ann = clientLogon("ann");
    ASSERT_EQ(logOn("ann"), 0u);
    replaceChannel();
    EXPECT_EQ(NetLogonValidatePac("CORP.TEST", pacRequest()), 0u);
    replaceChannel();
    EXPECT_EQ(NetLogonSamLogon(ann.logon).userSessionKey, ann.sessionKey);
    EXPECT_EQ(networkState().getDCStat(DC1).failures, 0u);

    const unsigned channels = channelsSetUp();
    clock.advance(1s);
    EXPECT_EQ(logOn("ann"), 0u);
    EXPECT_EQ(channelsSetUp(), channels);
}

TEST_F(RpcInDomain, RegistersTheWorkstation) {
    const WorkstationInfo host{.dnsHostName = "host1.corp.test",
                               .osName = "Linux",
                               .majorVersion = 6,
                               .servicePack = std::string(200, 's')};
    EXPECT_EQ(NetLogonGetDomainInfo(host), 0u);
    const unsigned channels = channelsSetUp();
    EXPECT_EQ(NetLogonGetDomainInfo(host), 0u);
    EXPECT_EQ(channelsSetUp(), channels);
    EXPECT_EQ(attributeOf("host1$", "operatingSystem"), "Linux");
    EXPECT_EQ(attributeOf("host1$", "operatingSystemServicePack"), std::string(127, 's'));
}

TEST_F(RpcInDomain, ChangesAPasswordAndLogsNoSecret) {
    EXPECT_EQ(logOn("cy"), 0u);
    // Without a provider only the log's own care keeps the blocks out of it.
    Props().setProperty("quorad.netlogon.packet.security.type", "0");
    ReconfigureLevels({{"logger.destination", "/tmp/log"},
                       {"logger.file.flush.frequency", "1"},
                       {"log", "TRACE"}});
    SamChgPwdUserParams marked = passwordChange("cy", "wrong", "New.pass2");
    marked.ntNewPassword.replace(0, 64, 64, 'Z');
    EXPECT_EQ(SamChangePasswordUser(marked, "corp.test"), ntstatus::WRONG_PASSWORD);
    NetLogonSamLogon({"nobody", "CORP", "8 bytes!", Shredder(64, 'Z')});
    ReconfigureLevels({{"log", "INFO"}});
    const std::string log = readFile("/tmp/log");
    EXPECT_THAT(log, HasSubstr("RPCClient::transaction sendSize"));
    EXPECT_THAT(lower(log), Not(testing::ContainsRegex("z{8}|(5a ?){8}")));
    Props().deleteProperty("quorad.netlogon.packet.security.type");

    const auto change = [](const std::string& to, const char* domain = "corp.test") {
        return SamChangePasswordUser(passwordChange("cy", SAMPLE_PASSWORD, to), domain);
    };
    EXPECT_EQ(change("short"), ntstatus::PASSWORD_RESTRICTION);
    EXPECT_EQ(failureOf([&] { change("New.pass2", "elsewhere.corp.test"); }),
              winerror::NO_LOGON_SERVERS);
    SamChgPwdUserParams withLm = passwordChange("cy", SAMPLE_PASSWORD, "New.pass2");
    const Shredder password("New.pass2"), oldLmHash = lmHash(SAMPLE_PASSWORD).value();
    withLm.lmNewPassword = SamPwdBuffer(password, oldLmHash);
    withLm.lmVerifier = SamPwdVerifier(ntHash(password).view().substr(0, 14), oldLmHash);
    EXPECT_EQ(SamChangePasswordUser(withLm, "corp.test"), 0u);
    // The channel from before is still the one that the controller knows.
    const ClientLogon cy = clientLogon("cy", "New.pass2");
    EXPECT_EQ(NetLogonSamLogon(cy.logon).userSessionKey, cy.sessionKey);
}

TEST_F(RpcInDomain, ManagesAnAccount) {
    constexpr uint32_t MAXIMUM_ALLOWED = 0x02000000, DISABLED = 0x1, NORMAL = 0x10,
                       NO_EXPIRY = 0x200;
    logOnAdministrator();
    SamSession session(
        {.serverDnsName = DC1, .adDomain = "CORP.TEST", .credential = {ADMINISTRATOR_CACHE}},
        Deadline::never());
    SAM& sam = session.sam();
    sam.connect(DC1, MAXIMUM_ALLOWED);
    sam.openDomain(MAXIMUM_ALLOWED,
                   SID::fromMSString(inDirectory("print(sam.get_domain_sid(), end='')")));
    const uint32_t rid = sam.createUser2("jörg", NORMAL, MAXIMUM_ALLOWED).relativeId;
    EXPECT_EQ(sam.lookupNamesInDomain("jörg"), rid);
    const PolicyHandle user = sam.openUser(rid, MAXIMUM_ALLOWED);
    sam.setUserInformation(user, DISABLED | NORMAL | NO_EXPIRY);
    EXPECT_EQ(sam.queryInformationUser(user), DISABLED | NORMAL | NO_EXPIRY);
    sam.closeUser(user);
    EXPECT_THROW(sam.queryInformationUser(user), RPCException);
    EXPECT_THROW(sam.lookupNamesInDomain("nobody"), RPCException);
    sam.closeDomain();
    sam.close();
}

TEST_F(RpcInDomain, KeepsTheChannelAsLongAsItIsToldTo) {
    Props().setProperty("quorad.netlogon.cache.connection", "No");
    EXPECT_EQ(logOn("ann"), 0u);
    EXPECT_FALSE(GetNetLogonChannelInfo());

    Props().setProperty("quorad.netlogon.cache.connection", "maybe");
    Props().setProperty("quorad.netlogon.cache.conn.timeout", "0x78");
    ShiftedClock clock;
    logOn("ann");
    const unsigned channels = channelsSetUp();
    logOn("ann");
    EXPECT_EQ(channelsSetUp(), channels);
    clock.advance(121s);
    EXPECT_EQ(logOn("ann"), 0u);
    EXPECT_GT(channelsSetUp(), channels);
}

TEST_F(RpcInDomain, TriesAgainLaterWhenThereIsNoChannel) {
    ShiftedClock clock;
    const auto queue = getTimeQueue("bg-MAIN", true);
    Props().setProperty("quorad.netlogon.retry.connect.timeout", "1m");
    std::filesystem::rename("/etc/krb5.keytab", "/etc/keytab.aside");
    EXPECT_NE(NetLogonValidatePac("CORP.TEST", "request"), 0u);
    EXPECT_THROW(logOn("ann"), RPCException);
    EXPECT_FALSE(IsSubSystemHealthy(HEALTH_SMB));
    EXPECT_EQ(networkState().getDCStat(DC1).failures, 0u);

    std::filesystem::rename("/etc/keytab.aside", "/etc/krb5.keytab");
    clock.advance(61s);
    queue->runQueue(Deadline::after(100ms));
    EXPECT_EQ(GetNetLogonChannelInfo().value().dcDnsName, DC1);
    EXPECT_TRUE(IsSubSystemHealthy(HEALTH_SMB));
    EXPECT_TRUE(queue->isEmpty());
}

TEST_F(RpcInDomain, OutlivesARestartOfTheController) {
    ShiftedClock clock;
    EXPECT_EQ(logOn("ann"), 0u);
    restartDc1();
    clock.advance(1s);
    EXPECT_EQ(logOn("ann"), 0u);
    EXPECT_EQ(networkState().getDCStat(DC1).failures, 0u);
}

// Records what the server sends, and can change one bit in each PDU.
class MeddlingTransport final : public RPCTransport {
public:
    struct Controls {
        // Counted from the end when it is negative; 0 changes nothing.
        int spoiledByte = 0;
        std::string traffic{};
    };
    MeddlingTransport(SMBClient& client, Controls& controls)
        : m_pipe(client, "\\NetLogon"), m_controls(controls) {}

    void send(std::string_view pdu) override { m_pipe.send(pdu); }
    std::string receive() override { return meddle(m_pipe.receive()); }
    std::string transact(std::string_view pdu) override { return meddle(m_pipe.transact(pdu)); }
    const char* getName() const override { return "meddling"; }

private:
    std::string meddle(std::string pdu) {
        m_controls.traffic += pdu;
        if (const int at = m_controls.spoiledByte)
            *(at > 0 ? pdu.begin() + at : pdu.end() + at) ^= 1;
        return pdu;
    }

    SMBRPCTransport m_pipe;
    Controls& m_controls;
};

TEST_F(RpcInDomain, EachProviderProtectsItsCalls) {
    restartDc1("server require schannel:host1$ = no\nserver schannel require seal:host1$ = no");
    const struct {
        AuthType type;
        bool isSealed;
        // In the token.
        int checksumAt;
    } providers[] = {
        {AuthType::schannel, true, -40}, {AuthType::schannel, false, -40},
        {AuthType::ntlm, true, -8},      {AuthType::kerberos, true, -1},
        {AuthType::kerberos, false, -1}, {AuthType::spnego, true, -1},
    };
    for (const auto& provider : providers) {
        SCOPED_TRACE(VS("type %d, sealed %d", static_cast<int>(provider.type), provider.isSealed));
        for (const char* key :
             {"rpcsec.security.level.kerberos", "quorad.netlogon.packet.security.level.schannel"})
            Props().setProperty(key, provider.isSealed ? "6" : "5");
        RPCParams params = RPCParams::initFromAgent(DC1, "corp.test");
        params.domain = "CORP";
        params.authType = provider.type;
        OpenNetLogon session(params, Deadline::never());
        const ClientLogon dee = clientLogon("dee");
        const LogonResult result = session.netLogon().samLogonNetworkLogon(dee.logon);
        EXPECT_EQ(result.userSessionKey, dee.sessionKey) << std::hex << result.status;
        EXPECT_THAT(result.validation,
                    HasSubstr(utf8ToUtf16Buffer(std::string(6000, 'p') + "end")));
        EXPECT_EQ(
            session.netLogon().samLogonGenericInfo("Kerberos", "CORP.TEST", pacRequest()).status,
            0u);

        SMBClient client({.server = DC1, .share = "IPC$", .credential = params.credential});
        for (const int spoiledByte : {30, provider.checksumAt}) {
            MeddlingTransport::Controls controls;
            NetLogon netLogon(std::make_unique<MeddlingTransport>(client, controls),
                              NewRpcSec(params, session.netLogon().sessionKey()));
            netLogon.bindEndPoint("NETLOGON");
            const auto ask = [&] {
                return netLogon.getDcNameEx2(DC1, "corp.test", "", 0).controller;
            };
            EXPECT_EQ(ask().clientSite, "Default-First-Site-Name");
            EXPECT_EQ(controls.traffic.find(utf8ToUtf16Buffer("Site-Name")) == std::string::npos,
                      provider.isSealed);
            controls.spoiledByte = spoiledByte;
            EXPECT_THROW(ask(), ZORVException);
        }
    }
}

// These two statuses would mean that the PAC is forged, if a controller had seen it.
TEST_F(RpcInDomain, ARefusedSessionIsNoVerdictOnAPac) {
    Relay relay("10.77.0.1", 445);
    for (const uint32_t status : {ntstatus::LOGON_FAILURE, ntstatus::INVALID_PARAMETER}) {
        relay.rewriteMessages(refuseSessions(status));
        EXPECT_EQ(NetLogonValidatePac("CORP.TEST", "request"), ntstatus::UNEXPECTED_NETWORK_ERROR);
    }
}

}  // namespace
}  // namespace zorv
