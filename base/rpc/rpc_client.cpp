#include "base/rpc/rpc_client.h"

#include <algorithm>
#include <utility>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/rpc/ndr.h"
#include "base/rpc/rpc_error.h"

namespace zorv {

namespace {

LogCategory traceLogger("net.trace");

constexpr uint32_t BIND_CALL_ID = 1;
// The limit for all fragments of one reply together.
constexpr size_t MAX_REPLY_SIZE = 1 << 20;

struct RpcEndPoint {
    const char* name;
    const char* uuid;
    uint16_t major;
};

constexpr RpcEndPoint END_POINTS[] = {
    {"NETLOGON", PN::GUID_RPC_NETLOGON, 1}, {"SAMR", PN::GUID_RPC_SAMR, 1},
    {"LSARPC", PN::GUID_RPC_LSARPC, 0},     {"EPM", PN::GUID_RPC_EPMAPPER, 3},
    {"DRSUAPI", PN::GUID_RPC_DRSUAPI, 4},   {"SPOOLSS", "12345678-1234-abcd-ef00-0123456789ab", 1},
};

const RpcEndPoint* findEndPoint(std::string_view name) {
    for (const RpcEndPoint& row : END_POINTS)
        if (equalNoCase(row.name, name)) return &row;
    return nullptr;
}

}  // namespace

bool RPCClient::isKnownEndPoint(std::string_view name) { return findEndPoint(name) != nullptr; }

RpcSyntaxId RPCClient::getEndPoint(std::string_view name) {
    const RpcEndPoint* row = findEndPoint(name);
    if (!row)
        throwRpcError("RPCClient::getEndPoint - Not Found: " + std::string(name),
                      winerror::RPC_INVALID_STRING_BINDING);
    return {Guid::fromString(row->uuid), row->major};
}

void RPCClient::bind(const RpcSyntaxId& interface) {
    std::string pdu;
    BindAnswer answer{};
    while (const std::optional<BindStep> step = m_rpcSec->initBindContext(answer.verifier)) {
        if (step->type == PduType::auth3) {
            m_transport->send(makeAuth3Pdu(m_callId = BIND_CALL_ID, step->verifier));
            break;
        }
        m_transport->send(makeBindPdu(step->type, BIND_CALL_ID, interface, step->verifier));
        pdu = m_transport->receive();
        answer = recvCommonBindResp(
            step->type == PduType::bind ? PduType::bindAck : PduType::alterContextResp, pdu,
            BIND_CALL_ID);
    }
    m_maxRequestSize = std::min(answer.maxRecvFrag, RPC_FRAGMENT_SIZE);
}

std::string RPCClient::makeRequest(uint16_t opnum, std::string_view stub) {
    // Checked before the provider counts the request, so that the client stays usable.
    if (RPC_STUB_OFFSET + stub.size() + m_rpcSec->overhead() > m_maxRequestSize)
        throwRpcError(VS("RPCClient::transaction - %zu bytes do not fit into a fragment of %zu",
                         stub.size(), m_maxRequestSize),
                      ntstatus::INVALID_PARAMETER);
    std::string pdu = makeRequestPdu(++m_callId, opnum, stub);
    m_rpcSec->encode(pdu);
    LOG(traceLogger, TRACE, "%p RPCClient::transaction sendSize=%zu", static_cast<void*>(this),
        pdu.size());
    return pdu;
}

std::string RPCClient::defragResponse(std::string pdu) {
    std::string stub;
    for (size_t received = 0;; pdu = m_transport->receive()) {
        const bool isFirst = received == 0;
        const RpcPduHeader header = recvRPCCommon(pdu, m_callId);
        if (header.type != PduType::response)
            throwRpcError(
                VS("RPCClient::%s expected a command response but got: 0x%x",
                   isFirst ? "transaction" : "defragResponse", static_cast<int>(header.type)),
                winerror::RPC_UNEXPECTED);
        if (header.isFirstFragment != isFirst)
            throwRpcError("RPCClient::defragResponse - fragment out of order",
                          winerror::RPC_UNEXPECTED);
        received += pdu.size();
        if (received > MAX_REPLY_SIZE)
            throwRpcError("RPCClient::defragResponse - the reply is too large",
                          ntstatus::RPC_BAD_STUB_DATA);
        stub += m_rpcSec->decode(pdu, header.authLength);
        if (header.isLastFragment) break;
    }
    LOG(traceLogger, TRACE, "%p RPCClient::transaction recvSize=%zu", static_cast<void*>(this),
        stub.size());
    return stub;
}

std::string RPCClient::transaction(uint16_t opnum, std::string_view stub) {
    return defragResponse(m_transport->transact(makeRequest(opnum, stub)));
}

void RPCClient::sendRequest(uint16_t opnum, std::string_view stub) {
    m_transport->send(makeRequest(opnum, stub));
}

std::string RPCClient::recv() { return defragResponse(m_transport->receive()); }

void RPCClient::openPolicyHandle(uint16_t opnum, uint16_t closeOpnum, std::string_view stub) {
    closePolicyHandle();
    NetBuf reply(transaction(opnum, stub));
    if (const uint32_t status = ndr::replyStatus(reply.data()))
        throwRpcError("RPCClient::openPolicyHandle failed, reason=\"" +
                          std::string(winErrorToString(static_cast<int32_t>(status))) + '"',
                      status);
    m_policyHandle = ndr::getHandle(reply);
    m_closeOpnum = closeOpnum;
}

void RPCClient::closePolicyHandle() {
    if (const auto handle = std::exchange(m_policyHandle, std::nullopt))
        closeHandle(m_closeOpnum, *handle);
}

void RPCClient::closeHandle(uint16_t opnum, const PolicyHandle& handle) {
    transaction(opnum, {handle.data(), handle.size()});
}

std::string RPCClient::toString() const {
    return VS("Tranport: %s; Security Provider: %s", m_transport->getName(), m_rpcSec->name());
}

}  // namespace zorv
