#include "base/rpc/rpc_sec_channel.h"

#include "base/foundation/bytes.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "base/rpc/rpc_error.h"
#include "base/system/netbuf.h"
#include "base/system/random_util.h"

namespace zorv {

namespace {

// NL_AUTH_MESSAGE
constexpr uint32_t NEGOTIATE_REQUEST = 0;
constexpr uint32_t HAS_NETBIOS_DOMAIN_AND_COMPUTER = 3;

// NL_AUTH_SHA2_SIGNATURE has four fields of 8 bytes: the header, the sequence number, the checksum
// and the confounder. Zeros follow.
constexpr size_t FIELD_SIZE = 8;
constexpr size_t CONFOUNDER_AT = 3 * FIELD_SIZE;
constexpr size_t TOKEN_SIZE = 56;
constexpr uint16_t SIGNED_BY_HMAC_SHA256 = 0x0013;
constexpr uint16_t SEALED_BY_AES128 = 0x001A, NOT_SEALED = 0xFFFF;

constexpr uint32_t SENT_BY_CLIENT = 0x80000000;
constexpr char SEALING_KEY_MASK = '\xf0';

}  // namespace

RpcSecChannel::RpcSecChannel(std::string domain, std::string_view computer, Shredder sessionKey,
                             AuthLevel level)
    : RpcSec(AuthType::schannel, level),
      m_domain(std::move(domain)),
      m_computer(upper(computer)),
      m_sessionKey(std::move(sessionKey)) {}

AuthLevel RpcSecChannel::configuredLevel() {
    return configuredAuthLevel(PN::QUORAD_NETLOGON_PACKET_SECURITY_LEVEL_SCHANNEL);
}

// The answer is not examined: it proves nothing, and the first response will.
BindStep RpcSecChannel::startBind() {
    NetBuf message;
    message.putUint32(NEGOTIATE_REQUEST);
    message.putUint32(HAS_NETBIOS_DOMAIN_AND_COMPUTER);
    message.putString(m_domain, true);
    message.putString(m_computer, true);
    return makeStep(PduType::bind, message.data());
}

RpcSec::TokenSizes RpcSecChannel::tokenSizes() const {
    return {CONFOUNDER_AT + FIELD_SIZE, TOKEN_SIZE};
}

std::string RpcSecChannel::makeSequenceNumber(Sender sender) {
    std::string number(FIELD_SIZE, '\0');
    writeUint32BE(&number[0], m_counter++);
    writeUint32BE(&number[4], sender == Sender::client ? SENT_BY_CLIENT : 0);
    return number;
}

std::string RpcSecChannel::makeSignatureToken(std::string sequenceNumber,
                                              std::string_view confounder,
                                              std::span<char> stub) const {
    NetBuf header;
    header.putUint16(SIGNED_BY_HMAC_SHA256);
    header.putUint16(isSealing() ? SEALED_BY_AES128 : NOT_SEALED);
    header.putUint16(0xFFFF);  // Pad
    header.putUint16(0);       // Flags

    std::string covered(header.data());
    if (isSealing()) covered += confounder;
    covered.append(stub.begin(), stub.end());
    const std::string checksum(hmacSHA256(m_sessionKey, covered).view().substr(0, FIELD_SIZE));
    aesCfb8Crypt(sequenceNumber, m_sessionKey, checksum + checksum, CipherDirection::encrypt);
    return std::string(header.data()) + sequenceNumber + checksum;
}

// The confounder and the stub are one stream.
void RpcSecChannel::sealData(std::span<char> confounder, std::span<char> stub,
                             const std::string& sequenceNumber, CipherDirection direction) const {
    if (!isSealing()) return;
    Shredder key = m_sessionKey;
    for (char& byte : std::span(key.data(), key.size())) byte ^= SEALING_KEY_MASK;
    std::string stream(confounder.begin(), confounder.end());
    stream.append(stub.begin(), stub.end());
    aesCfb8Crypt(stream, key, sequenceNumber + sequenceNumber, direction);
    stream.copy(confounder.data(), confounder.size());
    stream.copy(stub.data(), stub.size(), confounder.size());
}

std::string RpcSecChannel::protect(std::string_view, std::span<char> stub) {
    const std::string sequenceNumber = makeSequenceNumber(Sender::client);
    std::string confounder(FIELD_SIZE, '\0');
    if (isSealing()) confounder = Generate(FIELD_SIZE).view();
    std::string token = makeSignatureToken(sequenceNumber, confounder, stub);
    sealData(confounder, stub, sequenceNumber, CipherDirection::encrypt);
    token += confounder;
    token.resize(TOKEN_SIZE);
    return token;
}

void RpcSecChannel::verify(std::string_view, std::span<char> stub, std::string_view token) {
    const std::string sequenceNumber = makeSequenceNumber(Sender::server);
    std::string confounder(token.substr(CONFOUNDER_AT, FIELD_SIZE));
    sealData(confounder, stub, sequenceNumber, CipherDirection::decrypt);
    if (!isSameDigest(token.substr(0, CONFOUNDER_AT),
                      makeSignatureToken(sequenceNumber, confounder, stub)))
        throwRpcError("Packet Signatures and/or checksum did not match",
                      winerror::RPC_BAD_STUB_DATA);
}

}  // namespace zorv
