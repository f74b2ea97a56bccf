#include "base/rpc/rpc_sec_ntlm.h"

#include "base/kerberos/keytab.h"
#include "base/rpc/rpc_error.h"

namespace zorv {

namespace {

using namespace ntlm;

constexpr uint32_t FLAGS = NEGOTIATE_UNICODE | REQUEST_TARGET | NEGOTIATE_SIGN | NEGOTIATE_SEAL |
                           NEGOTIATE_NTLM | NEGOTIATE_EXTENDED_SESSIONSECURITY | NEGOTIATE_128 |
                           NEGOTIATE_KEY_EXCH;

NtlmIdentity withAccount(NtlmIdentity identity) {
    if (identity.user.empty()) {
        HostKey host = getHostKeytabEntry(true);
        identity.user = std::move(host.accountName);
        identity.ntHash = std::move(host.key);
    }
    return identity;
}

}  // namespace

RpcSecNtlm::RpcSecNtlm(NtlmIdentity identity)
    : RpcSec(AuthType::ntlm, AuthLevel::privacy),
      m_logon(withAccount(std::move(identity)), {.flags = FLAGS}) {}

BindStep RpcSecNtlm::startBind() { return makeStep(PduType::bind, m_logon.genNegotiate()); }

std::optional<BindStep> RpcSecNtlm::continueBind(std::string_view verifier) {
    const std::string answer = m_logon.answerChallenge(processAuthHeader(verifier));
    m_requests.emplace(m_logon.exportedSessionKey(), NtlmSealer::Direction::clientToServer);
    m_responses.emplace(m_logon.exportedSessionKey(), NtlmSealer::Direction::serverToClient);
    return makeStep(PduType::auth3, answer);
}

std::string RpcSecNtlm::protect(std::string_view pdu, std::span<char> stub) {
    return m_requests.value().sealMessage(pdu, stub);
}

void RpcSecNtlm::verify(std::string_view pdu, std::span<char> stub, std::string_view token) {
    if (!m_responses.value().unsealMessage(pdu, stub, token))
        throwRpcError("Packet Signatures did not match", winerror::RPC_BAD_STUB_DATA);
}

}  // namespace zorv
