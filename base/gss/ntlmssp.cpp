#include "base/gss/ntlmssp.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "base/kerberos/fips.h"
#include "base/kerberos/windows_hashes.h"

namespace zorv {

namespace {

LogCategory logger("smb.util.ntlmssp");

// Where the fixed fields of a message end.
constexpr size_t NEGOTIATE_PAYLOAD = 32;
constexpr size_t AUTHENTICATE_PAYLOAD = 64;

// Logs a message's bytes. Never pass AUTHENTICATE: its responses can be attacked offline.
void dumpMessage(const char* label, std::string_view message) {
    logger.logger().hexData(Logger::TRACE, label, message.data(), message.size());
}

const char* yesOrNo(bool value) { return value ? "Yes" : "No"; }

}  // namespace

NtlmSSP::NtlmSSP(NtlmIdentity identity, NtlmOptions options)
    : m_identity(std::move(identity)), m_options(options) {
    m_identity.domain = upper(m_identity.domain);
    if (m_identity.ntHash.empty()) m_identity.ntHash = ntHash(m_identity.password);
    if (FIPSHelper::isStarted()) {
        m_options.version = 2;
        m_options.genLMResponse = false;
    }
    LOG(logger, TRACE, "NtlmSSP::init - user=%s: domain=%s: Ntlm2=%s: version=%d genLMResponse=%s",
        m_identity.user.c_str(), m_identity.domain.c_str(),
        yesOrNo(m_options.flags & ntlm::NEGOTIATE_EXTENDED_SESSIONSECURITY), m_options.version,
        yesOrNo(m_options.genLMResponse));
}

std::string NtlmSSP::genNegotiate() const {
    NetBuf message = startNtlmMessage(NtlmMessageType::negotiate);
    message.putUint32(m_options.flags);
    size_t payload = NEGOTIATE_PAYLOAD;
    message.putSecBufferHeader(payload, m_identity.domain, false);
    message.putSecBufferHeader(payload, m_identity.workstation, false);
    message.putBytes(m_identity.domain);
    message.align(2);
    message.putBytes(m_identity.workstation);
    dumpMessage("NtlmSSP::genNegotiate", message.data());
    return std::string(message.data());
}

NtlmSSP::Challenge NtlmSSP::setMsgType2(std::string_view message) {
    dumpMessage("NtlmSSP::setMsgType2", message);
    NetBuf fields = chkSigAndMsgType(message, NtlmMessageType::challenge);
    fields.getSecBufferBytes(0);  // TargetName
    Challenge challenge;
    challenge.serverFlags = fields.getUint32();
    challenge.serverChallenge = fields.getBytes(NTLM_CHALLENGE_SIZE);
    if (challenge.serverFlags & ntlm::NEGOTIATE_EXTENDED_SESSIONSECURITY) {
        fields.getUint64();  // Reserved
        challenge.targetInfo = fields.getSecBufferBytes(0);
    }
    return challenge;
}

NtlmSSP::Responses NtlmSSP::genV1Responses(const Challenge& challenge,
                                           const NtlmNonces& nonces) const {
    Responses responses;
    if (m_options.flags & ntlm::NEGOTIATE_EXTENDED_SESSIONSECURITY) {
        const Shredder mixed = md5OfParts({challenge.serverChallenge, nonces.clientChallenge});
        responses.nt =
            genNtlmV1Response(m_identity.ntHash, mixed.view().substr(0, NTLM_CHALLENGE_SIZE));
        responses.lm = Shredder(responses.nt.size(), '\0');
        nonces.clientChallenge.copy(responses.lm.data(), NTLM_CHALLENGE_SIZE);
        return responses;
    }
    responses.nt = genNtlmV1Response(m_identity.ntHash, challenge.serverChallenge);
    if (m_options.genLMResponse)
        if (const auto hash = lmHash(m_identity.password))
            responses.lm = genNtlmV1Response(*hash, challenge.serverChallenge);
    return responses;
}

NtlmSSP::Responses NtlmSSP::genV2Responses(const Challenge& challenge, const NtlmNonces& nonces) {
    const Shredder key = ntlmV2Hash(m_identity.ntHash, m_identity.user, m_identity.domain);
    const NtlmV2Response v2 =
        genNtlmV2ResponseAndSessKey(key, challenge.serverChallenge, nonces, challenge.targetInfo);
    Responses responses;
    responses.nt = v2.ntResponse;
    if (m_options.genLMResponse)
        responses.lm = genLmV2Response(key, challenge.serverChallenge, nonces.clientChallenge);
    if (m_options.netlogonMode) {
        LOG_DIAG(logger, "Skip generating NTLM session key, since we are using netlogon.");
        return responses;
    }
    FIPSHelper::checkNonCompliant("NTLM");
    Shredder& encrypted = responses.encryptedSessionKey;
    encrypted = m_exportedSessionKey = nonces.exportedSessionKey;
    Arc4(v2.sessionBaseKey).crypt({encrypted.data(), encrypted.size()});
    return responses;
}

std::string NtlmSSP::ntlmAuth3(const Responses& responses, uint32_t serverFlags) const {
    const std::string_view names[] = {m_identity.domain, m_identity.user, m_identity.workstation};
    NetBuf message = startNtlmMessage(NtlmMessageType::authenticate);
    size_t payload = AUTHENTICATE_PAYLOAD;
    message.putSecBufferHeader(payload, responses.lm, false);
    message.putSecBufferHeader(payload, responses.nt, false);
    for (const std::string_view name : names)
        message.putSecBufferUnicodeHeader(payload, name, false);
    message.putSecBufferHeader(payload, responses.encryptedSessionKey, false);
    message.putUint32(serverFlags & ~ntlm::TARGET_TYPES);

    message.putBytes(responses.lm);
    message.putBytes(responses.nt);
    message.align(2);
    for (const std::string_view name : names) message.putUnicode(name, false);
    message.putBytes(responses.encryptedSessionKey);
    return std::string(message.data());
}

std::string NtlmSSP::answerChallenge(std::string_view message, const NtlmNonces& nonces) {
    const Challenge challenge = setMsgType2(message);
    return ntlmAuth3(m_options.version == 2 ? genV2Responses(challenge, nonces)
                                            : genV1Responses(challenge, nonces),
                     challenge.serverFlags);
}

}  // namespace zorv
