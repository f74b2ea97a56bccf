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
    // Category and id identify the kind of event; event_table.cpp lists the known kinds.
    std::string category{};
    uint32_t id = 0;
    std::string user{};
    // The values for the placeholders in the event's format, in the same order.
    std::vector<AuditTrailParam> parameters{};

    // These members are optional. Their defaults are the current time, this host's name, the
    // session in the environment variable SX_SESSION_ID, and this process's id.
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
    // Only the log output reports the next four results. The audit product still gets the event.
    AUDIT_TRAIL_UNKNOWN_CATEGORY = 5,
    AUDIT_TRAIL_UNKNOWN_EVENT = 6,
    AUDIT_TRAIL_WRONG_PARAMETERS = 7,
    AUDIT_TRAIL_UNSUPPORTED_TYPE = 9,
};

// Sends the event to all configured targets. Returns 0 when every target has accepted it or there
// is no target, and otherwise the code of the first target that failed.
int SetAuditTrailEvent(AuditTrailEvent event);

// The targets of an event, as bits.
enum AuditTrailTarget : int { AUDIT_TRAIL_LIBRARY = 1, AUDIT_TRAIL_LOG = 2 };
// Returns the `AuditTrailTarget` bits for the events of a product and category. They come from
// `audittrail.targets`, whose default is the log, plus the audit product if it is installed. The
// bits that are set in `audittrail.PRODUCT.CATEGORY.overrides` are taken from
// `audittrail.PRODUCT.CATEGORY.targets` instead; blanks in these keys are written as "_".
int GetComponentAuditTrailTargets(const std::string& product, const std::string& category);

}  // namespace zorv
