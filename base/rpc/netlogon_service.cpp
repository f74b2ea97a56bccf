#include "base/rpc/netlogon_service.h"

#include <algorithm>
#include <functional>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/locate/discovery.h"
#include "base/rpc/netlogon_cache.h"
#include "base/rpc/rpc_error.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.rpcwrap");
LogCategory traceLogger("net.trace");

constexpr int CALL_ATTEMPTS = 2;

constexpr char DEFAULT_BENIGN_ERRORS[] =
    "0xC0000234 0xC0000202 0xC0000224 0xC0000062 0xC0000063 0xC0000064 0xC0000065 0xC0000066 "
    "0xC0000067 0xC0000068 0xC0000069 0xC0000070 0xC0000071 0xC0000072 0xC0000073";

bool isConfiguredError(uint32_t status) {
    const ValueListPtr benign =
        Props().getValueList(PN::QUORAD_NETLOGON_BENIGN_ERRORS, DEFAULT_BENIGN_ERRORS);
    if (std::ranges::count(*benign, status, strToUInt) != 0) {
        LOG(logger, DEBUG, "NTStatus 0x%08X will not close the NETLOGON secure channel", status);
        return true;
    }
    LOG(logger, INFO,
        "NTStatus 0x%08X received. Abort the NETLOGON secure channel and attempt to "
        "re-establish...",
        status);
    return false;
}

// Whether a logon's status is the controller's verdict, which no other channel would change. A
// wrong password that is sent again counts twice towards the lockout.
bool isVerdict(uint32_t status) {
    using namespace ntstatus;
    if (status >= WRONG_PASSWORD && status <= INVALID_LOGON_HOURS) return true;
    for (const uint32_t verdict : {SUCCESS, INVALID_PARAMETER, NO_SUCH_USER, ACCOUNT_EXPIRED})
        if (status == verdict) return true;
    // An account of a computer or a trust where a user's is needed.
    if (status >= NOLOGON_INTERDOMAIN_TRUST_ACCOUNT && status <= NOLOGON_SERVER_TRUST_ACCOUNT)
        return true;
    return isConfiguredError(status);
}

enum class CallKind { logon, information };

// Makes the call, and once more on a new channel when its failure may be the channel's.
LogonResult callOnChannel(CallKind kind, Deadline deadline,
                          const std::function<LogonResult(NetLogon&)>& call) {
    for (int attempt = 1;; ++attempt) {
        NetLogonLease lease = GetCachedNetLogon(deadline);
        LogonResult result;
        try {
            result = call(lease.netLogon());
            if (kind == CallKind::logon ? isVerdict(result.status)
                                        : result.status == ntstatus::SUCCESS)
                return result;
        } catch (const ZORVException& e) {
            // Arguments that can't be sent are no fault of the channel.
            if (dynamic_cast<const BadDataException*>(&e)) return {ntstatus::INVALID_PARAMETER};
            result.status = ExceptionToWinCode(e);
            if (result.status == ntstatus::INVALID_PARAMETER) return result;
            LOG(logger, INFO, "A NETLOGON call to %s has failed: %s", lease.controller().c_str(),
                e.what());
        }
        lease.discard();
        if (kind == CallKind::logon && lease.isFresh()) reportFailure(lease.controller());
        if (attempt == CALL_ATTEMPTS || deadline.hasPassed()) return result;
    }
}

LogonResult passLogonOn(Deadline deadline, const std::function<LogonResult(NetLogon&)>& call) {
    LogonResult result = callOnChannel(CallKind::logon, deadline, call);
    LOG(traceLogger, TRACE, "O:NetLogonSamLogon ntStatus=0x%x", result.status);
    return result;
}

}  // namespace

uint32_t ExceptionToWinCode(const ZORVException& error) {
    const bool hasStatus = dynamic_cast<const NTLMException*>(&error) ||
                           dynamic_cast<const SMBException*>(&error) ||
                           dynamic_cast<const RPCException*>(&error);
    const uint32_t status =
        hasStatus && error.rc() != 0 ? winStatusOf(error) : ntstatus::UNEXPECTED_NETWORK_ERROR;
    LOG(logger, DEBUG, "ExceptionToWinCode: 0x%x", status);
    return status;
}

LogonResult NetLogonSamLogonGenericInfo(std::string_view package, std::string_view domain,
                                        std::string_view logonData, Deadline deadline) {
    return passLogonOn(deadline, [&](NetLogon& client) {
        return client.samLogonGenericInfo(package, domain, logonData);
    });
}

uint32_t NetLogonValidatePac(std::string_view domain, std::string_view request, Deadline deadline) {
    try {
        return NetLogonSamLogonGenericInfo("Kerberos", domain, request, deadline).status;
    } catch (const RPCException& e) {
        return ExceptionToWinCode(e);
    }
}

LogonResult NetLogonSamLogon(const NetworkLogon& logon, Deadline deadline) {
    return passLogonOn(deadline,
                       [&](NetLogon& client) { return client.samLogonNetworkLogon(logon); });
}

uint32_t NetLogonGetDomainInfo(const WorkstationInfo& workstation, Deadline deadline) {
    const auto call = [&](NetLogon& client) {
        return LogonResult{client.getDomainInfo(workstation)};
    };
    return callOnChannel(CallKind::information, deadline, call).status;
}

}  // namespace zorv
