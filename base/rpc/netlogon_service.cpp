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
    for (const uint32_t verdict :
         {SUCCESS, INVALID_PARAMETER, NO_SUCH_USER, ACCOUNT_EXPIRED, SMARTCARD_LOGON_REQUIRED,
          AUTHENTICATION_FIREWALL_FAILED, NTLM_BLOCKED})
        if (status == verdict) return true;
    // An account of a computer or a trust where a user's is needed.
    if (status >= NOLOGON_INTERDOMAIN_TRUST_ACCOUNT && status <= NOLOGON_SERVER_TRUST_ACCOUNT)
        return true;
    return isConfiguredError(status);
}

// Whether the controller could not ask the account's domain, which is another one than its own.
bool isOutageOfAnotherDomain(uint32_t status) {
    return status == ntstatus::NO_LOGON_SERVERS || status == ntstatus::TRUSTED_DOMAIN_FAILURE;
}

enum class CallKind { networkLogon, genericLogon, information };
using Call = std::function<LogonResult(NetLogon&)>;

struct Attempt {
    LogonResult result;
    enum { answered, domainUnreachable, refused, mayRepeat, mustNotRepeat } outcome;
};

uint32_t statusOfFailure(const NetLogonLease& lease, const ZORVException& error) {
    LOG(logger, INFO, "A NETLOGON call to %s has failed: %s", lease.controller().c_str(),
        error.what());
    return ExceptionToWinCode(error);
}

// Whether the call failed on its arguments, which is no fault of the channel.
bool hasUnsendableArguments(const ZORVException& error) {
    return dynamic_cast<const BadDataException*>(&error) ||
           winStatusOf(error) == ntstatus::INVALID_PARAMETER;
}

Attempt attemptCall(NetLogonLease& lease, CallKind kind, Deadline deadline, const Call& call) {
    try {
        lease.confirm(deadline);
    } catch (const ZORVException& e) {
        return {{statusOfFailure(lease, e)}, Attempt::mayRepeat};
    }
    try {
        LogonResult result = call(lease.netLogon());
        if (kind != CallKind::information && isOutageOfAnotherDomain(result.status))
            return {std::move(result), Attempt::domainUnreachable};
        const bool isFinal = kind == CallKind::information ? result.status == ntstatus::SUCCESS
                                                           : isVerdict(result.status);
        return {std::move(result), isFinal ? Attempt::answered : Attempt::refused};
    } catch (const ZORVException& e) {
        if (hasUnsendableArguments(e)) return {{ntstatus::INVALID_PARAMETER}, Attempt::answered};
        // Unless the SMB server has refused to pass the request on, as it does when the session's
        // ticket has expired, the controller may have counted a wrong password.
        const bool mayHaveCounted =
            kind == CallKind::networkLogon && !dynamic_cast<const SMBException*>(&e);
        return {{statusOfFailure(lease, e)},
                mayHaveCounted ? Attempt::mustNotRepeat : Attempt::mayRepeat};
    }
}

// Makes the call with a controller other than `controller`, which has given `answer` because it
// can't reach the account's domain. Returns `answer` unless the other controller can.
LogonResult askOtherController(const std::string& controller, LogonResult answer, CallKind kind,
                               Deadline deadline, const Call& call) {
    try {
        if (std::optional<NetLogonLease> lease = leaseOtherNetLogon(controller, deadline)) {
            Attempt attempt = attemptCall(*lease, kind, deadline, call);
            if (attempt.outcome == Attempt::answered) return std::move(attempt.result);
        }
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "No controller but %s can be asked: %s", controller.c_str(), e.what());
    }
    return answer;
}

// Makes the call, and once more on a new channel when its failure may be the channel's or the
// controller's.
LogonResult callOnChannel(CallKind kind, Deadline deadline, const Call& call) {
    std::string refusing;
    for (int number = 1;; ++number) {
        std::optional<NetLogonLease> lease = GetCachedNetLogon(deadline, refusing);
        Attempt attempt = attemptCall(*lease, kind, deadline, call);
        if (attempt.outcome == Attempt::answered) return std::move(attempt.result);
        const std::string controller = lease->controller();
        if (attempt.outcome == Attempt::domainUnreachable) {
            // The channel is free for other calls meanwhile.
            lease.reset();
            return askOtherController(controller, std::move(attempt.result), kind, deadline, call);
        }
        lease->discard();
        if (kind != CallKind::information && lease->isFresh()) reportFailure(controller);
        // Its answer came over a channel that works, so a new channel to it would be no help.
        if (attempt.outcome == Attempt::refused) refusing = controller;
        if (attempt.outcome == Attempt::mustNotRepeat || number == CALL_ATTEMPTS ||
            deadline.hasPassed())
            return std::move(attempt.result);
    }
}

LogonResult passLogonOn(CallKind kind, Deadline deadline, const Call& call) {
    LogonResult result = callOnChannel(kind, deadline, call);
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
    return passLogonOn(CallKind::genericLogon, deadline, [&](NetLogon& client) {
        return client.samLogonGenericInfo(package, domain, logonData);
    });
}

uint32_t NetLogonValidatePac(std::string_view domain, std::string_view request, Deadline deadline) {
    try {
        return NetLogonSamLogonGenericInfo("Kerberos", domain, request, deadline).status;
    } catch (const RPCException& e) {
        const uint32_t status = ExceptionToWinCode(e);
        // From a controller that has seen the PAC, these would mean that it is forged.
        const bool isLikeVerdict =
            status == ntstatus::LOGON_FAILURE || status == ntstatus::INVALID_PARAMETER;
        return isLikeVerdict ? ntstatus::UNEXPECTED_NETWORK_ERROR : status;
    }
}

LogonResult NetLogonSamLogon(const NetworkLogon& logon, Deadline deadline) {
    return passLogonOn(CallKind::networkLogon, deadline,
                       [&](NetLogon& client) { return client.samLogonNetworkLogon(logon); });
}

uint32_t NetLogonGetDomainInfo(const WorkstationInfo& workstation, Deadline deadline) {
    const auto call = [&](NetLogon& client) {
        return LogonResult{client.getDomainInfo(workstation)};
    };
    return callOnChannel(CallKind::information, deadline, call).status;
}

}  // namespace zorv
