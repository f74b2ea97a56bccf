// The transport that carries the PDUs of one RPC client.
#pragma once

#include <string>
#include <string_view>

#include "base/rpc/pdu.h"
#include "base/smb/smb_client.h"

namespace zorv {

class RPCTransport {
public:
    virtual ~RPCTransport() = default;

    // Send or receive one whole PDU. `transact` sends a PDU and receives the answer.
    virtual void send(std::string_view pdu) = 0;
    virtual std::string receive() = 0;
    virtual std::string transact(std::string_view pdu) = 0;

    virtual const char* getName() const = 0;
};

// The transport over a named pipe on a controller's share IPC$. The SMB client must outlive the
// transport, and its exceptions are passed on.
class SMBRPCTransport final : public RPCTransport {
public:
    SMBRPCTransport(SMBClient& client, std::string pipeName)
        : m_client(client), m_pipe(client.openPipe(std::move(pipeName))) {}

    void send(std::string_view pdu) override { m_client.write(m_pipe, 0, pdu); }
    std::string receive() override { return m_client.readMessage(m_pipe); }
    std::string transact(std::string_view pdu) override {
        return m_client.transaction(m_pipe, pdu, RPC_FRAGMENT_SIZE);
    }

    const char* getName() const override { return "RPC over SMB"; }

private:
    SMBClient& m_client;
    const SmbFH m_pipe;
};

}  // namespace zorv
