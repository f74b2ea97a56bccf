// The service is the stock GSS library in this process, with the keys of the host's keytab.

#include "base/gss/gss_kerberos.h"

#include <gmock/gmock.h>
#include <gssapi/gssapi_ext.h>

#include <fstream>

#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"
#include "base/gss/spnego.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_ccache.h"
#include "base/locate/startup.h"

namespace zorv {
namespace {

using testing::HasSubstr;

// Only the cache is named. It needs no callback or owner, since `SetUpTestSuite` fills it with a
// TGT.
const GSSCredential ADMINISTRATOR{"FILE:/tmp/administrator"};
const std::string SERVICE = "host/host1.corp.test";

gss_buffer_desc bufferOf(std::string_view bytes) {
    // GSS-API wants a non-const pointer even for input. The descriptor only borrows the bytes, so
    // they must outlive it, and it must not be released.
    return {bytes.size(), const_cast<char*>(bytes.data())};
}

// One end of a context of the stock library.
class StockPeer final {
public:
    ~StockPeer() { gss_delete_sec_context(&m_minor, &m_context, nullptr); }

    std::string accept(std::string_view received) {
        gss_buffer_desc token = bufferOf(received);
        // The null credential selects the library's default one for accepting. The context is null
        // at the first call; the library creates it and continues it in later calls.
        major = gss_accept_sec_context(&m_minor, &m_context, nullptr, &token, nullptr, nullptr,
                                       nullptr, m_output.out(), nullptr, nullptr, nullptr);
        return output();
    }
    std::string initiateSpnego(std::string_view received) {
        // Asking for this mechanism instead of plain Kerberos makes the library write the SPNEGO
        // wrapping itself, so our reader meets tokens that our code didn't produce.
        gss_OID_desc spnego{6, const_cast<char*>("\x2b\x06\x01\x05\x05\x02")};
        gss_buffer_desc token = bufferOf(received), text = bufferOf(SERVICE);
        gss_name_t name = nullptr;
        gss_import_name(&m_minor, &text, GSS_KRB5_NT_PRINCIPAL_NAME, &name);
        // With mutual authentication requested, the first call can't complete the context: the
        // client still waits for the service's proof.
        major =
            gss_init_sec_context(&m_minor, nullptr, &m_context, name, &spnego, GSS_C_MUTUAL_FLAG, 0,
                                 nullptr, &token, nullptr, m_output.out(), nullptr, nullptr);
        gss_release_name(&m_minor, &name);
        return output();
    }
    std::string wrap(std::string_view clear, Protection protection) {
        gss_buffer_desc input = bufferOf(clear);
        // The third argument asks for encryption; when it is false, the message is only protected
        // against changes.
        major = gss_wrap(&m_minor, m_context, protection == Protection::seal, 0, &input, nullptr,
                         m_output.out());
        return output();
    }
    std::string sign(std::string_view message) {
        gss_buffer_desc input = bufferOf(message);
        major = gss_get_mic(&m_minor, m_context, 0, &input, m_output.out());
        return output();
    }

    OM_uint32 major = 0;

private:
    std::string output() const {
        // GSS_ERROR is false for an unfinished handshake too, so tests that need a complete one
        // check `major` themselves.
        EXPECT_FALSE(GSS_ERROR(major)) << std::hex << major << " " << std::dec << int(m_minor);
        // Copied, because the next call writes to the same buffer.
        return std::string(m_output.view());
    }

    OM_uint32 m_minor = 0;
    gss_ctx_id_t m_context = nullptr;
    GssBuffer m_output;
};

class GssInDomain : public testing::Test {
protected:
    // Runs once for the suite and needs the password in DOMAIN_PASSWORD. The tests then share the
    // stored cache instead of logging on again.
    static void SetUpTestSuite() {
        startLocating();
        KerberosContext context;
        const Logon logon = getCredentialsForPrincipal(context, "Administrator@CORP.TEST",
                                                       getenv("DOMAIN_PASSWORD"));
        storeUserCredentials(context, ADMINISTRATOR.ccacheName, {0, 0, "root"}, *logon.creds);
        // Lets a credential without a cache name find this cache, as the first test below needs.
        setenv("KRB5CCNAME", ADMINISTRATOR.ccacheName.c_str(), 1);
    }
};

TEST_F(GssInDomain, StockServiceTakesOurSpnegoTokens) {
    // The first round wraps the client's token with its frame; the second takes the token out of
    // the frame and has it wrapped anew. The service must accept both.
    for (const bool isRewrapped : {false, true}) {
        GSSKerberos client(SERVICE, {}, Protection::sign, GssStyle::plain);
        // SERVICE has no realm, so the default one must have been added.
        EXPECT_EQ(client.getTargetName(), SERVICE + "@CORP.TEST");
        const std::string first = client.initSecurityContext({});
        StockPeer service;
        const std::string answer = service.accept(
            isRewrapped ? spnegoWrapKrb5NegTokenInit(UnWrap(first).token, RequestFlags::omitted)
                        : spnegoWrapNegTokenInit(first, MECHS_KERBEROS));
        EXPECT_EQ(service.major, GSS_S_COMPLETE);
        // The service's answer completes the client, which then has nothing more to send.
        EXPECT_EQ(client.initSecurityContext(spnegoUnWrap(answer, MECHS_KERBEROS)), "");
        EXPECT_TRUE(client.isEstablished());
    }
}

TEST_F(GssInDomain, StockClientTakesOurSpnegoAnswer) {
    StockPeer client, service;
    const std::string first = client.initiateSpnego({});
    const std::string apReq(spnegoUnWrap(first, MECHS_KERBEROS));
    // The library accepts Kerberos only in its frame, which ends where the AP-REQ does.
    const std::string framed = spnegoWrapKrb5NegTokenInit(apReq, RequestFlags::omitted);
    // Starting at offset 4 passes over the header of the outer wrapping and finds the frame nested
    // inside. Nothing has to be cut off at the end, because both end together.
    const std::string reply = service.accept(framed.substr(framed.find("\x60\x82", 4)));
    // The explicit length of 3 is needed because the pattern holds a zero byte, where a C string
    // would end. Adding 2 drops the first two bytes, so the AP-REP starts at 0x6f.
    const std::string apRep = reply.substr(reply.find(std::string_view("\2\0\x6f", 3)) + 2);
    // The client began with SPNEGO, so it completes only if our wrapping of the bare reply suits
    // that negotiation.
    client.initiateSpnego(spnegoWrapKrb5ApReply(apRep));
    EXPECT_EQ(client.major, GSS_S_COMPLETE);
}

TEST_F(GssInDomain, TakesOnlyTheNextMessageWithTheAgreedProtection) {
    using Receive = std::function<void(const GssSession&, StockPeer&)>;
    // States sealing as the required protection, so a packet that is merely signed has to be
    // refused even when its signature is right.
    const auto unseal = [](const GssSession& session, const std::string& packet) {
        GssBuffer clear;
        session.unwrap(packet, Protection::seal, clear);
    };
    // In each entry the last call on the session is the one that must throw; everything before it
    // has to work.
    const struct {
        const char* name;
        Receive receive;
    } faults[] = {
        {"repeated",
         [&](auto& session, auto& service) {
             const std::string packet = service.wrap("one", Protection::seal);
             // Without this check, a session that refuses every packet would pass as one that
             // detects repetition.
             EXPECT_NO_THROW(unseal(session, packet));
             unseal(session, packet);
         }},
        {"dropped",
         [&](auto& session, auto& service) {
             // This packet is never delivered, so the next one arrives with a gap before it.
             service.wrap("one", Protection::seal);
             unseal(session, service.wrap("two", Protection::seal));
         }},
        {"not sealed",
         [&](auto& session, auto& service) {
             unseal(session, service.wrap("one", Protection::sign));
         }},
        {"signature repeated",
         [](auto& session, auto& service) {
             const std::string mic = service.sign("one");
             EXPECT_NO_THROW(session.verifyMIC("one", mic));
             session.verifyMIC("one", mic);
         }},
        {"changed",
         [](auto& session, auto& service) { session.verifyMIC("two", service.sign("one")); }},
    };
    for (const auto& fault : faults) {
        // Each fault gets a fresh client and service, because messages advance the order that both
        // ends keep, and an earlier fault would disturb the next case.
        GSSKerberos client(SERVICE, ADMINISTRATOR, Protection::seal, GssStyle::plain);
        StockPeer service;
        // Read from the inside out: the client's first token, the service's answer, then the
        // client's last step, whose empty result is dropped.
        client.initSecurityContext(service.accept(client.initSecurityContext({})));
        EXPECT_THROW(fault.receive(client.session(), service), KerberosException) << fault.name;
    }
}

TEST_F(GssInDomain, TellsTheAuditTrailHowALogonEnded) {
    Props();
    ReconfigureLevels({{"logger.destination", "/tmp/log"}, {"logger.file.flush.frequency", "1"}});
    const auto start = [](const std::string& service, const GSSCredential& credential) {
        return GSSKerberos(service, credential, Protection::sign, GssStyle::plain);
    };
    // These two fail while the cache's owner is looked up: the first has an unknown cache type,
    // the second a cache that doesn't exist and no owner to create it for. Neither gets as far as
    // an audit entry.
    EXPECT_THROW(start(SERVICE, {"NOSUCHTYPE:x"}), GSSCredException);
    EXPECT_THROW(start(SERVICE, {"FILE:/tmp/none"}), GSSCredException);
    // Here the cache is good and only the service is unknown, so the failure comes from the ticket
    // request and is audited.
    EXPECT_THROW(start("cifs/nobody", ADMINISTRATOR), KerberosException);

    GSSKerberos client = start(SERVICE, ADMINISTRATOR), deceived = start(SERVICE, ADMINISTRATOR);
    // This answer proves knowledge of the key in the first client's token only. The temporary
    // service may vanish afterwards, since the answer is a copy.
    const std::string proof = StockPeer().accept(client.initSecurityContext({}));
    client.initSecurityContext(proof);
    // The second client must send its own token first; only then is the foreign answer a wrong
    // reply and not a wrong first step.
    deceived.initSecurityContext({});
    EXPECT_THROW(deceived.initSecurityContext(proof), KerberosException);
    EXPECT_FALSE(deceived.isEstablished());

    std::ifstream file("/tmp/log");
    const std::string log{std::istreambuf_iterator<char>(file), {}};
    EXPECT_THAT(log, HasSubstr("status=DENIED server=cifs/nobody@CORP.TEST"));
    // The same service is listed as granted and as denied: the first entry comes from `client`,
    // the second from `deceived`.
    EXPECT_THAT(log, HasSubstr("status=GRANTED server=" + SERVICE));
    EXPECT_THAT(log, HasSubstr("status=DENIED server=" + SERVICE));
}

}  // namespace
}  // namespace zorv
