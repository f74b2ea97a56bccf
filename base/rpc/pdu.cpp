#include "base/rpc/pdu.h"

#include "base/foundation/bytes.h"
#include "base/foundation/text.h"
#include "base/rpc/rpc_error.h"
#include "base/system/netbuf.h"

namespace zorv {

namespace {

constexpr size_t HEADER_SIZE = 16, FRAG_LENGTH_AT = 8, AUTH_LENGTH_AT = 10;
constexpr uint8_t VERSION = 5, MINOR_VERSION = 0;
constexpr uint8_t FIRST_FRAGMENT = 0x01, LAST_FRAGMENT = 0x02;
// Little-endian integers, ASCII, IEEE floating point.
constexpr uint32_t DATA_REPRESENTATION = 0x10;
constexpr uint16_t ACCEPTANCE = 0;

// The transfer syntax.
constexpr char NDR_UUID[] = "8a885d04-1ceb-11c9-9fe8-08002b104860";
constexpr uint32_t NDR_VERSION = 2;

NetBuf writeHeader(PduType type, uint32_t callId) {
    NetBuf pdu;
    pdu.putUint8(VERSION);
    pdu.putUint8(MINOR_VERSION);
    pdu.putUint8(static_cast<uint8_t>(type));
    pdu.putUint8(FIRST_FRAGMENT | LAST_FRAGMENT);
    pdu.putUint32(DATA_REPRESENTATION);
    pdu.putUint32(0);  // frag_length, auth_length
    pdu.putUint32(callId);
    return pdu;
}

std::string finish(const NetBuf& body, std::string_view verifier = {}) {
    std::string pdu = std::string(body.data()).append(verifier);
    setPduLengths(pdu, pdu.size(), verifier.empty() ? 0 : verifier.size() - RPC_TRAILER_SIZE);
    return pdu;
}

[[noreturn]] void throwSizeMismatch(size_t expected, size_t actual) {
    throwRpcError(VS("RPC Response: size mismatch: expected=%zu actual=%zu", expected, actual),
                  ntstatus::RPC_BAD_STUB_DATA);
}

void requireSize(std::string_view pdu, size_t size) {
    if (pdu.size() < size) throwSizeMismatch(size, pdu.size());
}

// Nothing protects a fault, and callers take the code 0 for success.
[[noreturn]] void throwFault(std::string_view pdu) {
    requireSize(pdu, RPC_STUB_OFFSET + sizeof(uint32_t));
    const uint32_t status = readUint32LE(&pdu[RPC_STUB_OFFSET]);
    throwRpcError(
        VS("RPCClient::recvRPCCommon - DCERPC Fault response (status:0x%X) received", status),
        status == 0 ? winerror::RPC_UNEXPECTED : status);
}

void checkBindResult(NetBuf& fields, int type) {
    fields.getUint32();  // n_results
    if (const uint16_t result = fields.getUint16(); result != ACCEPTANCE)
        throwRpcError(VS("RPCClient::recvCommonBindResp(%d) - ackResults=%d", type, result),
                      winerror::RPC_NO_BINDINGS);
    fields.getUint16();  // reason
    if (fields.getGUID() != Guid::fromString(NDR_UUID))
        throwRpcError(VS("RPCClient::recvCommonBindResp(%d) - Unsupported Transfer Syntax", type),
                      winerror::RPC_UNSUPPORTED_TRANS_SYN);
    if (const uint32_t version = fields.getUint32(); version != NDR_VERSION)
        throwRpcError(VS("RPCClient::recvCommonBindResp(%d) - syntaxVersion=%u", type, version),
                      winerror::RPC_UNSUPPORTED_TRANS_SYN);
}

}  // namespace

std::string makeBindPdu(PduType type, uint32_t callId, const RpcSyntaxId& interface,
                        std::string_view verifier) {
    NetBuf pdu = writeHeader(type, callId);
    pdu.putUint16(RPC_FRAGMENT_SIZE);  // max_xmit_frag
    pdu.putUint16(RPC_FRAGMENT_SIZE);  // max_recv_frag
    pdu.putUint32(0);                  // assoc_group_id
    pdu.putUint32(1);                  // n_context_elem
    pdu.putUint16(0);                  // p_cont_id
    pdu.putUint16(1);                  // n_transfer_syn
    pdu.putGUID(interface.uuid);
    pdu.putUint16(interface.major);
    pdu.putUint16(interface.minor);
    pdu.putGUID(Guid::fromString(NDR_UUID));
    pdu.putUint32(NDR_VERSION);
    return finish(pdu, verifier);
}

std::string makeAuth3Pdu(uint32_t callId, std::string_view verifier) {
    NetBuf pdu = writeHeader(PduType::auth3, callId);
    pdu.putUint32(0);  // pad
    return finish(pdu, verifier);
}

std::string makeRequestPdu(uint32_t callId, uint16_t opnum, std::string_view stub) {
    NetBuf pdu = writeHeader(PduType::request, callId);
    pdu.putUint32(static_cast<uint32_t>(stub.size()));  // alloc_hint
    pdu.putUint16(0);                                   // p_cont_id
    pdu.putUint16(opnum);
    pdu.putBytes(stub);
    return finish(pdu);
}

void setPduLengths(std::string& pdu, size_t fragLength, size_t authLength) {
    if (fragLength > UINT16_MAX)
        throwRpcError(VS("A PDU of %zu bytes is too large", fragLength),
                      ntstatus::INVALID_PARAMETER);
    writeUint16LE(&pdu[FRAG_LENGTH_AT], static_cast<uint16_t>(fragLength));
    writeUint16LE(&pdu[AUTH_LENGTH_AT], static_cast<uint16_t>(authLength));
}

RpcPduHeader recvRPCCommon(std::string_view pdu, uint32_t callId) {
    requireSize(pdu, HEADER_SIZE);
    NetBuf fields(pdu.substr(0, HEADER_SIZE));
    if (fields.getUint8() != VERSION || fields.getUint8() != MINOR_VERSION)
        throwRpcError("RPCClient::recvRPCCommon bad version number(s)",
                      winerror::RPC_INVALID_VERS_OPTION);
    const auto type = static_cast<PduType>(fields.getUint8());
    const uint8_t flags = fields.getUint8();
    if (fields.getUint32() != DATA_REPRESENTATION)
        throwRpcError("RPCClient::recvRPCCommon bad data representation",
                      winerror::RPC_UNSUPPORTED_TRANS_SYN);
    if (const size_t size = fields.getUint16(); size != pdu.size())
        throwSizeMismatch(size, pdu.size());
    const RpcPduHeader header{type, (flags & FIRST_FRAGMENT) != 0, (flags & LAST_FRAGMENT) != 0,
                              fields.getUint16(), fields.getUint32()};
    if (header.callId != callId)
        throwRpcError("RPCClient::recvRPCCommon callID mismatch",
                      winerror::RPC_INVALID_RPC_PROTSEQ);
    if (type == PduType::fault) throwFault(pdu);
    if (type == PduType::response) requireSize(pdu, RPC_STUB_OFFSET);
    return header;
}

BindAnswer recvCommonBindResp(PduType expected, std::string_view pdu, uint32_t callId) {
    const RpcPduHeader header = recvRPCCommon(pdu, callId);
    const int type = static_cast<int>(header.type);
    if (header.type != expected)
        throwRpcError(VS("RPCClient::recvCommonBindResp(cmd=%d) unexpected rpcType=0x%x",
                         static_cast<int>(expected), type),
                      winerror::RPC_UNEXPECTED);
    try {
        NetBuf fields(pdu);
        fields.getBytes(HEADER_SIZE);
        fields.getUint16();  // max_xmit_frag
        const uint16_t maxRecvFrag = fields.getUint16();
        fields.getUint32();                   // assoc_group_id
        fields.getBytes(fields.getUint16());  // the secondary address
        fields.getBytes(-fields.cursor() % 4);
        checkBindResult(fields, type);

        const size_t verifierSize = header.authLength ? RPC_TRAILER_SIZE + header.authLength : 0;
        requireSize(pdu, fields.cursor() + verifierSize);
        return {maxRecvFrag, pdu.substr(pdu.size() - verifierSize)};
    } catch (const NetBufException&) {
        throwRpcError(VS("RPCClient::recvCommonBindResp(%d) - PDU is too short", type),
                      ntstatus::RPC_BAD_STUB_DATA);
    }
}

}  // namespace zorv
