// Asks a controller of the joined domain over this host's NETLOGON secure channel, which is set up
// when it is first needed, kept for later calls and replaced when it breaks. Any thread may call.
//
// The functions return the controller's status, or the status that stands for a failure of the
// call. They throw RPCException, with the status as its code, when no channel can be had at all.
// They need the agent's facts (`joinedDomain`) and the host's keytab.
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
// Only 0 confirms the PAC. Returns a status also when there is no channel.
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

// The channel that is kept, for diagnostics; nothing when there is none. Never waits for a call.
struct NetLogonChannelInfo {
    std::string computerName;
    std::string dcDnsName;
    // The transport and the security provider.
    std::string description;
};
std::optional<NetLogonChannelInfo> GetNetLogonChannelInfo();

// Closes the channel that is kept; one that is in use is closed when its call ends.
void ReleaseNetLogonConnection();

// The status of an NTLMException, SMBException or RPCException; UNEXPECTED_NETWORK_ERROR for
// others.
uint32_t ExceptionToWinCode(const ZORVException& error);

}  // namespace zorv
