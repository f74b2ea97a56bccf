// What carries the PDUs of one RPC client.
#pragma once

#include <string>
#include <string_view>

#include "base/rpc/pdu.h"
#include "base/smb/smb_client.h"

namespace zorv {

class RPCTransport {
public:
    virtual ~RPCTransport() = default;

    // Each moves one whole PDU; `transact` one each way.
    virtual void send(std::string_view pdu) = 0;
    virtual std::string receive() = 0;
    virtual std::string transact(std::string_view pdu) = 0;

    virtual const char* getName() const = 0;
};

// A named pipe on a controller's share IPC$. Throws what the SMB client does, which must outlive
// it.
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
