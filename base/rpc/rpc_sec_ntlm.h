// The security provider that logs on with NTLMv2 and seals all calls.
#pragma once

#include <optional>

#include "base/gss/ntlm_sealer.h"
#include "base/gss/ntlmssp.h"
#include "base/rpc/rpc_sec.h"

namespace zorv {

class RpcSecNtlm final : public RpcSec {
public:
    // When `identity` names no user, this computer's account logs on with the key in the host's
    // keytab.
    explicit RpcSecNtlm(NtlmIdentity identity);

private:
    BindStep startBind() override;
    std::optional<BindStep> continueBind(std::string_view verifier) override;
    TokenSizes tokenSizes() const override {
        return {NtlmSealer::SIGNATURE_SIZE, NtlmSealer::SIGNATURE_SIZE};
    }
    std::string protect(std::string_view pdu, std::span<char> stub) override;
    void verify(std::string_view pdu, std::span<char> stub, std::string_view token) override;

    NtlmSSP m_logon;
    std::optional<NtlmSealer> m_requests;
    std::optional<NtlmSealer> m_responses;
};

}  // namespace zorv
