#include "base/gss/ntlm_sealer.h"

#include "base/foundation/bytes.h"
#include "base/kerberos/fips.h"
#include "base/system/netbuf.h"

namespace zorv {

namespace {

constexpr uint32_t SIGNATURE_VERSION = 1;
constexpr size_t CHECKSUM_SIZE = 8;

// `use` is "signing" or "sealing".
Shredder deriveKey(std::string_view sessionKey, NtlmSealer::Direction direction,
                   std::string_view use) {
    const bool isToServer = direction == NtlmSealer::Direction::clientToServer;
    constexpr char END[] = " key magic constant";
    return md5OfParts({sessionKey,
                       "session key to ",
                       isToServer ? "client-to-server " : "server-to-client ",
                       use,
                       {END, sizeof END}});
}

}  // namespace

NtlmSealer::NtlmSealer(std::string_view exportedSessionKey, Direction direction)
    : m_signer(deriveKey(exportedSessionKey, direction, "signing")),
      m_stream(deriveKey(exportedSessionKey, direction, "sealing")) {
    FIPSHelper::checkNonCompliant("NTLM");
}

Shredder NtlmSealer::checksumOf(std::string_view message) const {
    char number[sizeof m_sequenceNumber];
    writeUint32LE(number, m_sequenceNumber);
    return hmacMD5OfParts(m_signer, {{number, sizeof number}, message});
}

// The checksum is encrypted with the part of the key stream that follows the message's part.
std::string NtlmSealer::makeSignature(Shredder checksum) {
    m_stream.crypt({checksum.data(), CHECKSUM_SIZE});
    NetBuf signature;
    signature.putUint32(SIGNATURE_VERSION);
    signature.putBytes(checksum.view().substr(0, CHECKSUM_SIZE));
    signature.putUint32(m_sequenceNumber++);
    return std::string(signature.data());
}

std::string NtlmSealer::sealMessage(std::string_view message, std::span<char> secret) {
    Shredder checksum = checksumOf(message);
    m_stream.crypt(secret);
    return makeSignature(std::move(checksum));
}

bool NtlmSealer::unsealMessage(std::string_view message, std::span<char> secret,
                               std::string_view signature) {
    m_stream.crypt(secret);
    return isSameDigest(makeSignature(checksumOf(message)), signature);
}

}  // namespace zorv
