// Audit-trail events as lines of the log.
#pragma once

#include "base/audit/audit_trail.h"

namespace zorv {

// Writes the "AUDIT_TRAIL" line of an event that is in the table.
int SetAuditTrailEvent_Syslog(const AuditTrailEvent& event);

}  // namespace zorv
