// Calls to a controller of the joined domain over this host's NETLOGON secure channel. The channel
// is set up when it is first needed, cached for later calls and replaced when it breaks. The
// functions are thread-safe.
//
// The functions return the controller's status, or the status that stands for a failure of the
// call. They throw RPCException, with the status as its code, when no channel can be set up. They
// need `joinedDomain` and the host's keytab.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/rpc/netlogon_types.h"
#include "safe/deadline.h"

namespace zorv {

// Has the controller verify the KDC's signature of a PAC; `request` is a KERB_VERIFY_PAC_REQUEST.
// Only 0 confirms the PAC, and only LOGON_FAILURE and INVALID_PARAMETER refuse it. Returns another
// status when there is no channel.
uint32_t NetLogonValidatePac(std::string_view domain, std::string_view request,
                             Deadline deadline = Deadline::never());

// Hands `logonData` to the controller's authentication package "Kerberos" or "WDigest".
LogonResult NetLogonSamLogonGenericInfo(std::string_view package, std::string_view domain,
                                        std::string_view logonData,
                                        Deadline deadline = Deadline::never());

// Has the controller check an NTLM response. A logon that it has refused, or whose reply is lost,
// is not sent again, so a wrong password counts once.
LogonResult NetLogonSamLogon(const NetworkLogon& logon, Deadline deadline = Deadline::never());

// Tells the controller this host's DNS name, site and operating system.
uint32_t NetLogonGetDomainInfo(const WorkstationInfo& workstation,
                               Deadline deadline = Deadline::never());

// Describes the cached channel, for diagnostics. `GetNetLogonChannelInfo` returns nothing when no
// channel is cached, and never waits for a running call.
struct NetLogonChannelInfo {
    std::string computerName;
    std::string dcDnsName;
    // The transport and the security provider.
    std::string description;
};
std::optional<NetLogonChannelInfo> GetNetLogonChannelInfo();

// Closes the cached channel. If it is in use, it is closed when the running call ends.
void ReleaseNetLogonConnection();

// Returns the status of an NTLMException, SMBException or RPCException, and
// UNEXPECTED_NETWORK_ERROR for any other exception.
uint32_t ExceptionToWinCode(const ZORVException& error);

}  // namespace zorv
