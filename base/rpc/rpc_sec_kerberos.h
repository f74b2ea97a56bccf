// The security provider that logs on with Kerberos, by itself or inside SPNEGO.
#pragma once

#include "base/gss/gss_kerberos.h"
#include "base/rpc/rpc_sec.h"

namespace zorv {

class RpcSecKerberos final : public RpcSec {
public:
    // `type` is `kerberos` or `spnego`. Throws as GSSKerberos does.
    RpcSecKerberos(AuthType type, const std::string& targetName, const GSSCredential& credential,
                   AuthLevel level = configuredLevel());

    // The level that `rpcsec.security.level.kerberos` sets, or else `rpcsec.security.level`.
    static AuthLevel configuredLevel();

private:
    BindStep startBind() override;
    std::optional<BindStep> continueBind(std::string_view verifier) override;
    TokenSizes tokenSizes() const override;
    std::string protect(std::string_view pdu, std::span<char> stub) override;
    void verify(std::string_view pdu, std::span<char> stub, std::string_view token) override;

    bool usesSpnego() const { return authType() == AuthType::spnego; }
    // Throws unless the server's last token accepts the logon.
    void checkSpnegoResult(std::string_view token) const;

    GSSKerberos m_gss;
};

}  // namespace zorv
