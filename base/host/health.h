// Remembers for each subsystem whether its last operation against the domain failed, and why. The
// log shows each change between healthy and unhealthy once. The table lives in memory only.
#pragma once

#include <string>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/host/health_status.h"

namespace zorv {

// The subsystems that report here. The table takes any other name too.
inline constexpr std::string_view HEALTH_HOST = "Host";
// SMB sessions and NETLOGON connections.
inline constexpr std::string_view HEALTH_SMB = "SMB";
// The change of the machine's password.
inline constexpr std::string_view HEALTH_HOST_PWD = "HostPwd";
// The machine's own logon.
inline constexpr std::string_view HEALTH_HOST_AUTH = "HostAuth";
// The verification of users' passwords.
inline constexpr std::string_view HEALTH_PWD_VERIFY = "PwdVerify";

// Records that `operation` failed with `error`.
void SetSubSystemHealth(std::string_view name, const ZORVException& error,
                        std::string_view operation);
// Records that the subsystem works again.
void ResetSubSystemHealth(std::string_view name);
void ClearSystemHealth();

// A subsystem that never reported is healthy.
bool IsSubSystemHealthy(std::string_view name);
bool IsSystemHealthy();

// Returns the last failure of the subsystem, or an empty record when the subsystem is healthy.
SysStatusMap GetSubSystemHealth(std::string_view name);
// Returns the last failure of the alphabetically first unhealthy subsystem, or an empty record.
SysStatusMap GetSystemHealth();

// Returns the whole table as text for people to read.
std::string GetSystemHealthReport();

}  // namespace zorv
