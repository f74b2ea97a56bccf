#include "base/rpc/smb_session.h"

#include "base/audit/trusted_path.h"
#include "base/foundation/logger.h"
#include "base/host/health.h"
#include "base/kerberos/keytab.h"
#include "base/rpc/rpc_error.h"
#include "base/rpc/rpc_sec_channel.h"
#include "base/rpc/rpc_sec_kerberos.h"
#include "base/rpc/rpc_sec_ntlm.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.rpcsec");

constexpr char NETLOGON_PIPE[] = "\\NetLogon";
constexpr uint32_t NEGOTIATE_FLAGS = 0x0017FFFF;
constexpr uint32_t NEGOTIATE_SECURE_RPC = 0x40000000;
constexpr std::chrono::seconds CLOSING_TIME{1};

const std::string& required(const std::string& value, const char* name) {
    if (value.empty())
        throwRpcError(std::string("RPCParams: Missing required parameter: ") + name,
                      ntstatus::INVALID_PARAMETER);
    return value;
}

template <class Step>
void reportHealthOf(const char* operation, Step step) {
    try {
        step();
    } catch (const ZORVException& e) {
        SetSubSystemHealth(HEALTH_SMB, e, operation);
        throw;
    }
    ResetSubSystemHealth(HEALTH_SMB);
}

RPCParams withoutSecureChannel(RPCParams params) {
    if (params.authType == AuthType::schannel) params.authType = AuthType::kerberos;
    return params;
}

}  // namespace

std::unique_ptr<RpcSec> NewRpcSec(const RPCParams& params, const Shredder& sessionKey) {
    LOG(logger, DEBUG, "NewRpcSec: type=%d domain=%s host=%s server=%s ccachename=%s",
        static_cast<int>(params.authType), params.domain.c_str(), params.localHostName.c_str(),
        params.serverDnsName.c_str(), params.credential.ccacheName.c_str());
    const bool hasNames = !params.domain.empty() && !params.localHostName.empty();
    switch (params.authType) {
        case AuthType::none:
            return std::make_unique<RpcSec>();
        case AuthType::spnego:
        case AuthType::kerberos:
            return std::make_unique<RpcSecKerberos>(
                params.authType, "host/" + params.serverDnsName + "@" + params.adDomain,
                params.credential);
        case AuthType::ntlm:
            if (!hasNames) throwRpcError("Missing domain or host", ntstatus::INVALID_PARAMETER);
            return std::make_unique<RpcSecNtlm>(NtlmIdentity{params.domain, params.localHostName});
        case AuthType::schannel:
            if (!hasNames || sessionKey.empty())
                throwRpcError("Missing domain, host, or session key", ntstatus::INVALID_PARAMETER);
            return std::make_unique<RpcSecChannel>(params.domain, params.localHostName, sessionKey);
    }
    throwRpcError("Unsupported RPC authenticator", ntstatus::RPC_UNKNOWN_AUTHN_SERVICE);
}

SmbSession::SmbSession(RPCParams params, Deadline deadline)
    : m_params(std::move(params)),
      m_client({.domain = required(m_params.adDomain, "adDomain"),
                .server = required(m_params.serverDnsName, "serverDnsName"),
                .share = "IPC$",
                .service = "IPC",
                .credential = m_params.credential}) {
    setDeadline(deadline);
    reportHealthOf("SMB Connect", [&] { m_client.connect(); });
}

std::unique_ptr<RPCTransport> SmbSession::openPipe(std::string name) {
    return std::make_unique<SMBRPCTransport>(m_client, std::move(name));
}

void SmbSession::hurry() { setDeadline(Deadline::after(CLOSING_TIME)); }

OpenNetLogon::OpenNetLogon(RPCParams params, Deadline deadline)
    : SmbSession(std::move(params), deadline) {
    const std::string& server = this->params().serverDnsName;
    try {
        reportHealthOf("Open NetLogon Secure Channel", [&] { openSecureChannel(); });
    } catch (const ZORVException& e) {
        auditTrustedPathDenied(machineAccountName(), server, e.what());
        throw;
    }
    auditTrustedPathGranted(machineAccountName(), server);
}

void OpenNetLogon::openSecureChannel() {
    const Shredder machineKey = getHostKeytabEntry(false).key;
    const Shredder sessionKey =
        params().authType == AuthType::schannel ? fetchSessionKey(machineKey) : Shredder();
    m_netLogon.emplace(openPipe(NETLOGON_PIPE), NewRpcSec(params(), sessionKey));
    m_netLogon->bindEndPoint("NETLOGON");
    const uint32_t secureRpc = params().authType == AuthType::schannel ? NEGOTIATE_SECURE_RPC : 0;
    m_netLogon->logon(params().serverDnsName, required(params().localHostName, "localHostName"),
                      machineKey, NEGOTIATE_FLAGS | secureRpc);
}

// The provider needs a channel's key before it can bind, so a first channel is set up without one.
Shredder OpenNetLogon::fetchSessionKey(std::string_view machineKey) {
    NetLogon unprotected(openPipe(NETLOGON_PIPE));
    unprotected.bindEndPoint("NETLOGON");
    unprotected.logon(params().serverDnsName, params().localHostName, machineKey,
                      NEGOTIATE_FLAGS | NEGOTIATE_SECURE_RPC);
    return unprotected.sessionKey();
}

SamSession::SamSession(RPCParams params, Deadline deadline)
    : SmbSession(withoutSecureChannel(std::move(params)), deadline) {
    reportHealthOf("Sam Bind", [&] {
        m_sam.emplace(openPipe("\\samr"), NewRpcSec(this->params()));
        m_sam->bindEndPoint("SAMR");
    });
}

}  // namespace zorv
