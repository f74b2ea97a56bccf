#include "base/smb/smb_user.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/gss/spnego.h"
#include "base/smb/smb_errors.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.smb.smbuser");

}  // namespace

// Starts on a new connection, since SMB1 signs a connection with the key of its first session for
// good.
void SmbUser::startAfresh() {
    disconnect();
    m_server.connect(m_params.getServerName());
}

void SmbUser::connect() {
    if (isConnected()) return;
    startAfresh();
    try {
        sessSetupAndX();
    } catch (...) {
        disconnect();
        throw;
    }
    m_isEstablished = true;
    LOG(logger, TRACE, "Session established with %s", m_params.server.c_str());
}

void SmbUser::disconnect() {
    try {
        if (isConnected()) pktExchange(m_server.packet().buildLogoff(), 0);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "SMB logoffAndX failed: %s rc=%d (0x%x)", e.what(), e.rc(), e.rc());
    }
    m_isEstablished = false;
    m_sessionId = 0;
    m_server.disconnect();
}

void SmbUser::sessSetupAndX() {
    const GSSCredential& credential = m_params.getCredCache();
    LOG(logger, TRACE, "Open SMB Session to %s using credential %s", m_params.server.c_str(),
        credential.ccacheName.c_str());
    if (m_server.securityBlob().empty())
        throw SMBClientException("sessSetupAndX - Missing Security Blob", SMB_NO_SECURITY_BLOB);
    spnegoUnwrapSMBNegotiateResponse(m_server.securityBlob());

    GSSKerberos gss("cifs/" + m_params.server + "@" + m_params.getDomain(), credential,
                    Protection::sign, GssStyle::plain);
    SmbResponse response =
        sendSecurityBlob(spnegoWrapNegTokenInit(gss.initSecurityContext({}), MECHS_KERBEROS));
    SmbPacket& packet = m_server.packet();
    gss.initSecurityContext(
        spnegoUnWrap(packet.processSessionSetup(response.message), MECHS_KERBEROS));
    // Kerberos is done after one token each way.
    if (response.header.status != ntstatus::SUCCESS) throwServerStatus(response.header.status);
    if (!gss.isEstablished())
        throw SMBClientException("Server did not supply the necessary security information.",
                                 SMB_NO_SECURITY_BLOB);

    m_server.startSigning(gss.session().getCryptoKey(), response);
    if (packet.sessionRequiresEncryption()) m_server.startEncrypting();
    LOG(logger, DEBUG, "SMB session %s data encryption",
        m_server.isEncrypting() ? "requires" : "DOES NOT require");
}

// The ticket of a user in many groups can be larger than an SMB1 message, and then goes in pieces.
SmbResponse SmbUser::sendSecurityBlob(std::string_view blob) {
    const SmbPacket& packet = m_server.packet();
    const size_t limit = packet.getMaxSecurityBlobSize();
    if (blob.size() > limit && packet.getVersion() != 1)
        throw SMBClientException(
            VS("A security token of %zu bytes is too large for SMB2.", blob.size()),
            SMB_BAD_LENGTH);
    for (;; blob.remove_prefix(limit)) {
        SmbResponse response = pktExchange(packet.buildSessionSetup(blob.substr(0, limit)), 0,
                                           {ntstatus::MORE_PROCESSING_REQUIRED});
        m_sessionId = response.header.address.sessionId;
        if (blob.size() <= limit) return response;
    }
}

SmbUser::NtlmChallengeAnswer SmbUser::ntlmNegotiate(std::string_view negotiateMessage) {
    startAfresh();
    try {
        SmbResponse response =
            sendSecurityBlob(spnegoWrapNegTokenInit(negotiateMessage, MECHS_NTLMSSP));
        if (response.header.status == ntstatus::SUCCESS) return {ntstatus::SUCCESS, {}};
        const std::string_view blob = m_server.packet().processSessionSetup(response.message);
        return {response.header.status, std::string(spnegoUnWrap(blob, MECHS_NTLMSSP))};
    } catch (const SMBException& e) {
        return {winStatusOf(e), {}};
    }
}

uint32_t SmbUser::ntlmAuthenticate(std::string_view authenticateMessage) {
    try {
        SmbResponse response = sendSecurityBlob(spnegoWrapNegTokenResp(authenticateMessage));
        SmbPacket& packet = m_server.packet();
        packet.processSessionSetup(response.message);
        return packet.isGuestSession() ? ntstatus::LOGON_FAILURE : response.header.status;
    } catch (const SMBException& e) {
        return winStatusOf(e);
    }
}

}  // namespace zorv
