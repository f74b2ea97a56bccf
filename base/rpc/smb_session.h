// A session with one RPC interface of one controller. It owns the SMB connection, the pipe, the
// security provider and the bound client, which are built and torn down together. A session that
// has failed is not opened again; its owner creates a new session.
//
// The constructors connect, record the outcome in the health table, and throw on failure.
#pragma once

#include <memory>
#include <optional>

#include "base/rpc/netlogon.h"
#include "base/rpc/rpc_params.h"
#include "base/rpc/sam.h"

namespace zorv {

// Creates the security provider for `params.authType`. Only `schannel` needs `sessionKey`.
std::unique_ptr<RpcSec> NewRpcSec(const RPCParams& params, const Shredder& sessionKey = {});

class SmbSession {
public:
    // Sets a deadline for all later waits for the controller.
    void setDeadline(Deadline deadline) { m_client.setDeadline(deadline); }
    const RPCParams& params() const { return m_params; }

protected:
    SmbSession(RPCParams params, Deadline deadline);
    ~SmbSession() = default;

    std::unique_ptr<RPCTransport> openPipe(std::string name);
    // Sets a short deadline, so that a destructor doesn't wait long for the controller to confirm
    // the logoff.
    void hurry();

private:
    const RPCParams m_params;
    SMBClient m_client;
};

// A NETLOGON client whose secure channel has been set up with the key in the host's keytab.
class OpenNetLogon final : public SmbSession {
public:
    OpenNetLogon(RPCParams params, Deadline deadline);
    ~OpenNetLogon() { hurry(); }

    NetLogon& netLogon() { return *m_netLogon; }

private:
    void openSecureChannel();
    Shredder fetchSessionKey(std::string_view machineKey);

    std::optional<NetLogon> m_netLogon;
};

// A SAMR client. It uses Kerberos in place of the secure channel: a second channel would end the
// channel that this host keeps with the controller, and controllers of other domains give this host
// no channel.
class SamSession final : public SmbSession {
public:
    SamSession(RPCParams params, Deadline deadline);
    ~SamSession() { hurry(); }

    SAM& sam() { return *m_sam; }

private:
    std::optional<SAM> m_sam;
};

}  // namespace zorv
