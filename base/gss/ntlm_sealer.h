// Signs and seals what one side of an NTLMv2 session sends: extended session security with keys of
// 128 bits and key exchange ([MS-NLMP] 3.4).
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/kerberos/digests.h"
#include "base/kerberos/windows_hashes.h"

namespace zorv {

// The sender and the receiver each have a sealer for the same direction. Both sealers count the
// messages and continue one key stream, so the receiver must see every message once and in order.
class NtlmSealer final {
public:
    enum class Direction { clientToServer, serverToClient };
    static constexpr size_t SIGNATURE_SIZE = 16;

    NtlmSealer(std::string_view exportedSessionKey, Direction direction);

    // Signs `message` as it is now, encrypts `secret`, which is all or a part of that message, and
    // returns the signature.
    std::string sealMessage(std::string_view message, std::span<char> secret);
    // Decrypts `secret`, which is all or a part of `message`, in place. Returns whether `signature`
    // matches the decrypted `message`.
    [[nodiscard]] bool unsealMessage(std::string_view message, std::span<char> secret,
                                     std::string_view signature);

private:
    Shredder checksumOf(std::string_view message) const;
    std::string makeSignature(Shredder checksum);

    const HMacMD5 m_signer;
    Arc4 m_stream;
    uint32_t m_sequenceNumber = 0;
};

}  // namespace zorv
