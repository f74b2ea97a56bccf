// The security provider that protects calls with the session key of the NETLOGON secure channel, by
// HMAC-SHA256 and AES ([MS-NRPC] 3.3).
#pragma once

#include "base/foundation/shredder.h"
#include "base/kerberos/aes.h"
#include "base/rpc/rpc_sec.h"

namespace zorv {

class RpcSecChannel final : public RpcSec {
public:
    // `domain` and `computer` are NetBIOS names, and `sessionKey` has 16 bytes. Current controllers
    // refuse a channel that is only signed.
    RpcSecChannel(std::string domain, std::string_view computer, Shredder sessionKey,
                  AuthLevel level = configuredLevel());

    // The level that `quorad.netlogon.packet.security.level.schannel` sets.
    static AuthLevel configuredLevel();

private:
    enum class Sender { server, client };

    BindStep startBind() override;
    TokenSizes tokenSizes() const override;
    std::string protect(std::string_view pdu, std::span<char> stub) override;
    void verify(std::string_view pdu, std::span<char> stub, std::string_view token) override;

    std::string makeSequenceNumber(Sender sender);
    // The part of a token that signs: its header, the encrypted sequence number and the checksum.
    std::string makeSignatureToken(std::string sequenceNumber, std::string_view confounder,
                                   std::span<char> stub) const;
    void sealData(std::span<char> confounder, std::span<char> stub,
                  const std::string& sequenceNumber, CipherDirection direction) const;

    const std::string m_domain;
    const std::string m_computer;
    const Shredder m_sessionKey;
    // Counts the PDUs of both directions.
    uint32_t m_counter = 0;
};

}  // namespace zorv
