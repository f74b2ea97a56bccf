#include "base/gss/ntlm_server.h"

#include "base/foundation/text.h"
#include "base/gss/ntlm_message.h"
#include "base/system/random_util.h"

namespace zorv {

namespace {

// Where the fixed fields of CHALLENGE end.
constexpr size_t CHALLENGE_PAYLOAD = 56;

enum AvId : uint16_t {
    AV_END = 0,
    AV_NETBIOS_COMPUTER = 1,
    AV_NETBIOS_DOMAIN = 2,
    AV_DNS_COMPUTER = 3,
    AV_DNS_DOMAIN = 4,
    AV_DNS_TREE = 5,
};

uint32_t challengeFlags(uint32_t clientFlags) {
    using namespace ntlm;
    if (clientFlags == 0) return DEFAULT_FLAGS;
    return (clientFlags & ~NEGOTIATE_OEM) | NEGOTIATE_TARGET_INFO | TARGET_TYPE_DOMAIN |
           NEGOTIATE_UNICODE;
}

}  // namespace

NtlmNegotiate setMsgType1(std::string_view message) {
    NetBuf fields = chkSigAndMsgType(message, NtlmMessageType::negotiate);
    return {fields.getUint32(), fields.getSecBufferBytes(0), fields.getSecBufferBytes(0)};
}

std::string genTargetInfo(const NtlmTarget& target) {
    NetBuf pairs;
    pairs.putCountedUnicode(AV_NETBIOS_DOMAIN, upper(target.netbiosDomain));
    pairs.putCountedUnicode(AV_NETBIOS_COMPUTER, upper(target.netbiosComputer));
    pairs.putCountedUnicode(AV_DNS_DOMAIN, lower(target.dnsDomain));
    pairs.putCountedUnicode(AV_DNS_COMPUTER, lower(target.dnsComputer));
    pairs.putCountedUnicode(AV_DNS_TREE, lower(target.dnsTree));
    pairs.putCountedUnicode(AV_END, {});
    return std::string(pairs.data());
}

NtlmChallenge genChallenge(uint32_t clientFlags, const NtlmTarget& target) {
    const std::string serverChallenge(Generate(NTLM_CHALLENGE_SIZE).view());
    const std::string targetInfo = genTargetInfo(target);
    NetBuf message = startNtlmMessage(NtlmMessageType::challenge);
    size_t payload = CHALLENGE_PAYLOAD;
    message.putSecBufferUnicodeHeader(payload, target.netbiosDomain, false);
    message.putUint32(challengeFlags(clientFlags));
    message.putBytes(serverChallenge);
    message.putUint64(0);  // Reserved
    message.putSecBufferHeader(payload, targetInfo, false);
    message.putUint64(0);  // Version
    message.putUnicode(target.netbiosDomain, false);
    message.putBytes(targetInfo);
    return {std::string(message.data()), serverChallenge};
}

NtlmAuthenticate setMsgType3(std::string_view message) {
    NetBuf fields = chkSigAndMsgType(message, NtlmMessageType::authenticate);
    const auto next = [&] { return fields.getSecBufferBytes(0); };
    return {Shredder(next()), Shredder(next()), next(), next(), next()};
}

}  // namespace zorv
