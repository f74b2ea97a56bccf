// The audit trail's record of each logon that this host makes to a server.
#pragma once

#include <string>

#include "base/audit/audit_trail.h"

namespace zorv {

// `user` is the account that has logged on to `server`, or has tried to.
inline void auditTrustedPathGranted(const std::string& user, const std::string& server) {
    SetAuditTrailEvent(
        {.category = "Trusted Path", .id = 2700, .user = user, .parameters = {server}});
}

inline void auditTrustedPathDenied(const std::string& user, const std::string& server,
                                   const std::string& reason) {
    SetAuditTrailEvent(
        {.category = "Trusted Path", .id = 2701, .user = user, .parameters = {server, reason}});
}

}  // namespace zorv
