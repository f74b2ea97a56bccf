// Audit-trail events as lines of the log.
#pragma once

#include "base/audit/audit_trail.h"

namespace zorv {

// Logs the event as an "AUDIT_TRAIL" line. Returns an `AuditTrailResult`; an event that doesn't
// match its definition in the event table is not logged.
int SetAuditTrailEvent_Syslog(const AuditTrailEvent& event);

}  // namespace zorv
