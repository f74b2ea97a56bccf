// The controller that an RPC session connects to, and the credentials that it uses.
#pragma once

#include <string>
#include <string_view>

#include "base/gss/gss_kerberos.h"
#include "base/rpc/rpc_sec.h"

namespace zorv {

struct RPCParams {
    // The controller, and the DNS name of its domain in upper case.
    std::string serverDnsName{};
    std::string adDomain{};
    // The NetBIOS names of this computer's domain and of this computer, in upper case.
    std::string domain{};
    std::string localHostName{};
    // The Kerberos credentials of the SMB session and of the Kerberos provider.
    GSSCredential credential{};
    AuthType authType = AuthType::schannel;

    // Returns the parameters for this computer's account at `server`, a controller of
    // `serverDomain`, with the provider that `quorad.netlogon.packet.security.type` names. Throws
    // when the process has no agent.
    static RPCParams initFromAgent(std::string server, std::string_view serverDomain);
};

}  // namespace zorv
