// All that one interface needs on one controller, built and torn down as a whole: the SMB
// connection, the pipe, the security provider and the bound client. A session that has failed is
// not opened again; its owner makes a new one.
//
// The constructors connect, tell the health table how that went, and throw when it has failed.
#pragma once

#include <memory>
#include <optional>

#include "base/rpc/netlogon.h"
#include "base/rpc/rpc_params.h"
#include "base/rpc/sam.h"

namespace zorv {

// The provider for `params.authType`. Only the secure channel's needs a session key.
std::unique_ptr<RpcSec> NewRpcSec(const RPCParams& params, const Shredder& sessionKey = {});

class SmbSession {
public:
    // The end of all waits for the controller from now on.
    void setDeadline(Deadline deadline) { m_client.setDeadline(deadline); }
    const RPCParams& params() const { return m_params; }

protected:
    SmbSession(RPCParams params, Deadline deadline);
    ~SmbSession() = default;

    std::unique_ptr<RPCTransport> openPipe(std::string name);
    // For the destructors: nobody shall wait long for a controller to confirm the good-bye.
    void hurry();

private:
    const RPCParams m_params;
    SMBClient m_client;
};

// A NETLOGON client with its secure channel set up, by the key of the host's keytab.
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

// A SAMR client. Kerberos takes the place of the secure channel here: a second channel would end
// the one that this host keeps with the controller, and there is none with controllers of other
// domains.
class SamSession final : public SmbSession {
public:
    SamSession(RPCParams params, Deadline deadline);
    ~SamSession() { hurry(); }

    SAM& sam() { return *m_sam; }

private:
    std::optional<SAM> m_sam;
};

}  // namespace zorv
