// A DCE/RPC client of one interface. It makes one call at a time.
//
// Failures throw RPCException, whose code is a Windows status, or what the transport and the
// security provider throw. The client stays usable after a fault PDU or a request that was too
// large, and after no other failure.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/rpc/pdu.h"
#include "base/rpc/rpc_sec.h"
#include "base/rpc/rpc_transport.h"

namespace zorv {

// A context handle: the server's name for an open object. It is valid until the pipe is closed.
using PolicyHandle = std::array<char, 20>;

class RPCClient {
public:
    explicit RPCClient(std::unique_ptr<RPCTransport> transport,
                       std::unique_ptr<RpcSec> provider = std::make_unique<RpcSec>())
        : m_transport(std::move(transport)), m_rpcSec(std::move(provider)) {}

    // Look up an interface by name, ignoring case: "NETLOGON", "SAMR", "LSARPC", "EPM", "DRSUAPI"
    // or "SPOOLSS".
    static bool isKnownEndPoint(std::string_view name);
    static RpcSyntaxId getEndPoint(std::string_view name);

    // Binds the client to the interface. Call this once, before the first call.
    void bind(const RpcSyntaxId& interface);
    void bindEndPoint(std::string_view name) { bind(getEndPoint(name)); }

    // Calls an operation with the arguments in `stub`, and returns the stub of the reply. The
    // request must fit into one fragment, or INVALID_PARAMETER is thrown and nothing is sent.
    std::string transaction(uint16_t opnum, std::string_view stub);
    // The two halves of `transaction`: send the request, and receive the stub of the reply.
    void sendRequest(uint16_t opnum, std::string_view stub);
    std::string recv();

    // Calls an operation that returns a handle and a status, and keeps the handle as `policyHandle`
    // in place of an earlier one, which is closed. `closeOpnum` is the operation that closes it.
    void openPolicyHandle(uint16_t opnum, uint16_t closeOpnum, std::string_view stub);
    const std::optional<PolicyHandle>& policyHandle() const { return m_policyHandle; }
    // Does nothing when no policy handle is open.
    void closePolicyHandle();
    // Closes any handle with the operation `opnum`, and ignores the status.
    void closeHandle(uint16_t opnum, const PolicyHandle& handle);

    AuthType authType() const { return m_rpcSec->authType(); }
    // Names the transport and the security provider.
    std::string toString() const;

private:
    std::string makeRequest(uint16_t opnum, std::string_view stub);
    std::string defragResponse(std::string firstFragment);

    std::unique_ptr<RPCTransport> m_transport;
    std::unique_ptr<RpcSec> m_rpcSec;
    // The largest request that the server takes; 0 until the bind is complete.
    size_t m_maxRequestSize = 0;
    uint32_t m_callId = 0;
    std::optional<PolicyHandle> m_policyHandle;
    uint16_t m_closeOpnum = 0;
};

}  // namespace zorv
