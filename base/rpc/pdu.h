// The PDUs of connection-oriented DCE/RPC ([C706] chapter 12, [MS-RPCE]), all little-endian.
//
// The readers take untrusted input, and throw RPCException for a PDU that is malformed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/foundation/guid.h"

namespace zorv {

enum class PduType : uint8_t {
    request = 0,
    response = 2,
    fault = 3,
    bind = 11,
    bindAck = 12,
    bindNak = 13,
    alterContext = 14,
    alterContextResp = 15,
    auth3 = 16,
};

// The largest PDU that this client sends or asks to be sent.
inline constexpr uint16_t RPC_FRAGMENT_SIZE = 4280;
// Where the stub begins in a request and in a response.
inline constexpr size_t RPC_STUB_OFFSET = 24;
// A verifier is a trailer of this size, and a token of `authLength` bytes.
inline constexpr size_t RPC_TRAILER_SIZE = 8;

// An interface and its version.
struct RpcSyntaxId {
    Guid uuid;
    uint16_t major = 0;
    uint16_t minor = 0;
};

struct RpcPduHeader {
    PduType type;
    bool isFirstFragment;
    bool isLastFragment;
    uint16_t authLength;
    uint32_t callId;
};

// Builds a bind or alter-context PDU, as `type` says. `verifier` may be empty.
std::string makeBindPdu(PduType type, uint32_t callId, const RpcSyntaxId& interface,
                        std::string_view verifier);
std::string makeAuth3Pdu(uint32_t callId, std::string_view verifier);
std::string makeRequestPdu(uint32_t callId, uint16_t opnum, std::string_view stub);

// Writes frag_length and auth_length into the header.
void setPduLengths(std::string& pdu, size_t fragLength, size_t authLength);

// Reads the header of a PDU, and checks that the PDU belongs to the call `callId` and has the size
// that it claims. For a fault PDU, throws RPCException with the fault's status, which is never 0.
RpcPduHeader recvRPCCommon(std::string_view pdu, uint32_t callId);

struct BindAnswer {
    // The largest PDU that the server takes.
    uint16_t maxRecvFrag;
    // The server's verifier, which points into the PDU; empty when the server has sent no verifier.
    std::string_view verifier;
};
// Reads the answer to a bind or alter-context PDU; throws also when the server has refused.
BindAnswer recvCommonBindResp(PduType expected, std::string_view pdu, uint32_t callId);

}  // namespace zorv
