#include "base/rpc/rpc_sec_kerberos.h"

#include "base/foundation/config_keys.h"
#include "base/gss/spnego.h"
#include "base/rpc/rpc_error.h"

namespace zorv {

RpcSecKerberos::RpcSecKerberos(AuthType type, const std::string& targetName,
                               const GSSCredential& credential, AuthLevel level)
    : RpcSec(type, level),
      m_gss(targetName, credential, isSealing() ? Protection::seal : Protection::sign,
            GssStyle::dce) {}

AuthLevel RpcSecKerberos::configuredLevel() {
    const std::string key = PN::RPCSEC_SECURITY_LEVEL;
    return configuredAuthLevel(key + ".kerberos", configuredAuthLevel(key));
}

BindStep RpcSecKerberos::startBind() {
    const std::string token = m_gss.initSecurityContext({});
    return makeStep(PduType::bind,
                    usesSpnego() ? spnegoWrapNegTokenInit(token, MECHS_KERBEROS) : token);
}

std::optional<BindStep> RpcSecKerberos::continueBind(std::string_view verifier) {
    if (m_gss.isEstablished()) {
        // Kerberos itself has nothing to say to our last token.
        if (usesSpnego()) checkSpnegoResult(processAuthHeader(verifier));
        return std::nullopt;
    }
    const std::string_view received = processAuthHeader(verifier);
    const std::string token =
        m_gss.initSecurityContext(usesSpnego() ? spnegoUnWrap(received, MECHS_KERBEROS) : received);
    if (!m_gss.isEstablished())
        throwRpcError("Invalid authentication token received.", winerror::INVALID_TOKEN);
    if (!usesSpnego()) return makeStep(PduType::alterContext, token);
    // With AES, controllers complete SPNEGO only when the offer of mechanisms is signed.
    const std::string mic = m_gss.session().getMIC(spnegoMechList(MECHS_KERBEROS));
    return makeStep(PduType::alterContext, spnegoWrapNegTokenResp(token, mic));
}

void RpcSecKerberos::checkSpnegoResult(std::string_view token) const {
    spnegoUnWrap(token, MECHS_KERBEROS);
    if (const std::string_view mic = spnegoUnwrapMechListMIC(token); !mic.empty())
        m_gss.session().verifyMIC(spnegoMechList(MECHS_KERBEROS), mic);
}

// The smallest is a signature with AES and SHA-1, the largest a seal with AES and SHA-384.
RpcSec::TokenSizes RpcSecKerberos::tokenSizes() const { return {28, 88}; }

std::string RpcSecKerberos::protect(std::string_view, std::span<char> stub) {
    const GssSession& session = m_gss.session();
    return isSealing() ? session.sealInPlace(stub) : session.getMIC({stub.data(), stub.size()});
}

void RpcSecKerberos::verify(std::string_view, std::span<char> stub, std::string_view token) {
    if (isSealing())
        m_gss.session().unsealInPlace(stub, std::string(token));
    else
        m_gss.session().verifyMIC({stub.data(), stub.size()}, token);
}

}  // namespace zorv
