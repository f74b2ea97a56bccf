#include "base/rpc/rpc_sec.h"

#include <algorithm>
#include <utility>

#include "base/foundation/bytes.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/rpc/rpc_error.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.rpcsec");

constexpr size_t STUB_ALIGNMENT = 8;
// Servers pad to multiples of 16, and some add a block.
constexpr size_t MAX_PAD_LENGTH = 23;
constexpr uint32_t AUTH_CONTEXT_ID = 1;

constexpr std::pair<AuthType, const char*> NAMES[] = {
    {AuthType::spnego, "SPNEGO"},
    {AuthType::ntlm, "NTLM"},
    {AuthType::kerberos, "Kerberos"},
    {AuthType::schannel, "NetLogon (aka SChannel)"},
};

struct Trailer {
    // `bytes` has at least the size of a trailer.
    explicit Trailer(std::string_view bytes)
        : type(bytes[0]),
          level(bytes[1]),
          padLength(bytes[2]),
          contextId(readUint32LE(&bytes[4])) {}

    uint8_t type;
    uint8_t level;
    uint8_t padLength;
    uint32_t contextId;
};

}  // namespace

AuthLevel configuredAuthLevel(std::string_view key, AuthLevel otherwise) {
    const std::string value = Props().getProperty(key);
    if (value.empty()) return otherwise;
    return stringToInt64(value) == static_cast<int>(AuthLevel::integrity) ? AuthLevel::integrity
                                                                          : AuthLevel::privacy;
}

const char* RpcSec::name() const {
    for (const auto& [type, text] : NAMES)
        if (type == m_type) return text;
    return "No Authentication";
}

std::optional<BindStep> RpcSec::initBindContext(std::string_view verifier) {
    LOG(logger, DEBUG, "%s: initBindContext: m_bindState=%d", name(),
        static_cast<int>(m_bindState));
    // An exception ends the bind too.
    const BindState state = std::exchange(m_bindState, BindState::ended);
    if (state == BindState::ended)
        throwRpcError("Unexpected bind request", winerror::RPC_UNEXPECTED);
    std::optional<BindStep> step = state == BindState::idle ? startBind() : continueBind(verifier);
    if (step && step->type != PduType::auth3) m_bindState = BindState::running;
    return step;
}

std::string RpcSec::makeTrailer(size_t padLength) const {
    std::string trailer{static_cast<char>(m_type), static_cast<char>(m_level),
                        static_cast<char>(padLength)};
    trailer.resize(RPC_TRAILER_SIZE);
    writeUint32LE(&trailer[4], AUTH_CONTEXT_ID);
    return trailer;
}

BindStep RpcSec::makeStep(PduType type, std::string_view token) const {
    return {type, makeTrailer(0).append(token)};
}

std::string_view RpcSec::processAuthHeader(std::string_view verifier) const {
    if (verifier.size() < RPC_TRAILER_SIZE)
        throwRpcError("Invalid authentication token received.", winerror::INVALID_TOKEN);
    const Trailer trailer(verifier);
    const auto require = [](bool isRight, const char* text, uint32_t value) {
        if (!isRight) throwRpcError(VS("%s (0x%x)", text, value), winerror::RPC_UNEXPECTED);
    };
    require(AuthType{trailer.type} == m_type, "Received unexpected authentication type",
            trailer.type);
    // Nothing protects the level, so a lower one may as well come from an attacker.
    require(AuthLevel{trailer.level} == m_level, "Received invalid authentication level",
            trailer.level);
    require(trailer.contextId == AUTH_CONTEXT_ID, "Recieved unexpected auth Context ID",
            trailer.contextId);
    return verifier.substr(RPC_TRAILER_SIZE);
}

size_t RpcSec::overhead() const {
    return m_type == AuthType::none ? 0 : STUB_ALIGNMENT - 1 + RPC_TRAILER_SIZE + tokenSizes().most;
}

void RpcSec::encode(std::string& request) {
    if (m_type == AuthType::none) return;
    const size_t padLength = -request.size() % STUB_ALIGNMENT;
    request.append(padLength, '\0');
    const size_t stubSize = request.size() - RPC_STUB_OFFSET;
    request += makeTrailer(padLength);
    const size_t expected = tokenSizes().most;
    setPduLengths(request, request.size() + expected, expected);

    const std::string token =
        protect(request, std::span(request).subspan(RPC_STUB_OFFSET, stubSize));
    request += token;
    setPduLengths(request, request.size(), token.size());
}

size_t RpcSec::checkTrailer(std::string_view bytes, size_t stubSize) const {
    const Trailer trailer(bytes);
    const auto require = [](bool isRight, const char* field, uint32_t value) {
        if (!isRight)
            throwRpcError(VS("Bad Authentication %s: (0x%x)", field, value),
                          winerror::RPC_BAD_STUB_DATA);
    };
    require(AuthType{trailer.type} == m_type, "Type", trailer.type);
    require(AuthLevel{trailer.level} == m_level, "Level", trailer.level);
    require(trailer.padLength <= std::min(stubSize, MAX_PAD_LENGTH), "Padding", trailer.padLength);
    require(trailer.contextId == AUTH_CONTEXT_ID, "Context ID", trailer.contextId);
    return trailer.padLength;
}

std::string_view RpcSec::decode(std::string& response, size_t authLength) {
    const bool isProtected = m_type != AuthType::none;
    const size_t verifierSize = isProtected ? RPC_TRAILER_SIZE + authLength : 0;
    if (authLength < tokenSizes().least || authLength > tokenSizes().most ||
        response.size() < RPC_STUB_OFFSET + verifierSize)
        throwRpcError(VS("Bad Authentication Length: (0x%zx)", authLength),
                      winerror::RPC_BAD_STUB_DATA);

    const std::string_view pdu = response;
    const size_t stubSize = pdu.size() - verifierSize - RPC_STUB_OFFSET;
    if (!isProtected) return pdu.substr(RPC_STUB_OFFSET);
    const size_t padLength = checkTrailer(pdu.substr(RPC_STUB_OFFSET + stubSize), stubSize);
    const size_t tokenAt = pdu.size() - authLength;
    verify(pdu.substr(0, tokenAt), std::span(response).subspan(RPC_STUB_OFFSET, stubSize),
           pdu.substr(tokenAt));
    return pdu.substr(RPC_STUB_OFFSET, stubSize - padLength);
}

}  // namespace zorv
