// The audit trail: who was granted or denied what on this host.
//
//   SetAuditTrailEvent({.category = "Trusted Path", .id = 2700, .user = principal,
//                       .parameters = {service}});
//
// The configuration decides whether an event goes to the audit product, to the log, or to both.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/audit/parameter.h"

namespace zorv {

struct AuditTrailEvent {
    std::string product = "Velmora Suite";
    // These two say what has happened; event_table.cpp lists what the log can write.
    std::string category{};
    uint32_t id = 0;
    std::string user{};
    // Those of the event, in its order.
    std::vector<AuditTrailParam> parameters{};

    // What is left out is filled in: now, this host, the session that the environment names in
    // SX_SESSION_ID, this process.
    AtapiTime time{};
    std::string machine{};
    std::string session{};
    uint64_t process = 0;
};

// Why an event was not recorded. The audit product's library has codes of its own.
enum AuditTrailResult : int {
    AUDIT_TRAIL_OK = 0,
    AUDIT_TRAIL_NO_LIBRARY = 1,
    // Product, category or user is empty.
    AUDIT_TRAIL_INCOMPLETE = 2,
    // These four come from the log only; the audit product gets the event all the same.
    AUDIT_TRAIL_UNKNOWN_CATEGORY = 5,
    AUDIT_TRAIL_UNKNOWN_EVENT = 6,
    AUDIT_TRAIL_WRONG_PARAMETERS = 7,
    AUDIT_TRAIL_UNSUPPORTED_TYPE = 9,
};

// Records the event wherever the configuration wants it. 0 when all of these have taken it, also
// when there are none; else what the first one that failed says.
int SetAuditTrailEvent(AuditTrailEvent event);

// The places that the configuration chooses, as a sum: "audittrail.targets", except that
// "audittrail.Velmora_Suite.Trusted_Path.targets" decides about those in
// "audittrail.Velmora_Suite.Trusted_Path.overrides". By default it is the log, and the audit
// product when it is installed.
enum AuditTrailTarget : int { AUDIT_TRAIL_LIBRARY = 1, AUDIT_TRAIL_LOG = 2 };
int GetComponentAuditTrailTargets(const std::string& product, const std::string& category);

}  // namespace zorv
