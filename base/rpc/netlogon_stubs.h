// The larger structures in the requests and replies of NETLOGON ([MS-NRPC] 2.2).
//
// The readers take the stub of a reply whose status is 0, which is untrusted input. They throw
// RPCException, NetBufException or BadDataException when it is malformed.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"
#include "base/rpc/netlogon_types.h"
#include "base/system/netbuf.h"

namespace zorv {

// Each writes the logon level and the NETLOGON_LEVEL union. `stub` must be aligned to 4 bytes.
void putNetworkLogon(NetBuf& stub, const NetworkLogon& logon, std::string_view workstation);
void putGenericLogon(NetBuf& stub, std::string_view package, std::string_view domain,
                     std::string_view logonData);
// Writes a NETLOGON_WORKSTATION_INFO.
void putWorkstationInfo(NetBuf& stub, const WorkstationInfo& info);

// The levels of NETLOGON_VALIDATION that are asked for.
inline constexpr uint16_t VALIDATION_SAM_INFO2 = 3;
inline constexpr uint16_t VALIDATION_GENERIC_INFO2 = 5;

// For this function and the next, `reply` begins with NETLOGON_VALIDATION. The key is returned
// still encrypted.
std::string readUserSessionKey(std::string_view reply);
// The reply of NetrLogonSamLogonEx has ExtraFlags before its status.
enum class LogonCall : bool { samLogon, samLogonEx };
std::string readGenericValidation(std::string_view reply, LogonCall call, std::string_view package);

DomainControllerInfo readDomainControllerInfo(std::string_view reply);
ADObjectList readDomainTrusts(std::string_view reply);

}  // namespace zorv
