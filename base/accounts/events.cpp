/*
 * Sends account events to the audit trail under the name of the account that the process runs as,
 * or under its uid if no name is found.
 */
#include "base/accounts/events.h"

#include <unistd.h>

#include "base/audit/audit_trail.h"
#include "base/foundation/exception.h"
#include "base/system/account_files.h"

namespace zorv {
namespace {

std::string processUserName() {
    try {
        if (const auto name = localUserNameByUid(getuid())) return *name;
    } catch (const SystemException&) {
        // The event may be about this very file.
    }
    return std::to_string(getuid());
}

}  // namespace

void recordAccountEvent(AccountEvent event, std::string_view parameter) {
    // The name is looked up once, at the first event, and the string is never destroyed, so later
    // events reuse it.
    static const auto& user = *new std::string(processUserName());
    SetAuditTrailEvent({.category = "Local Account Management",
                        .id = static_cast<uint32_t>(event),
                        .user = user,
                        .parameters = {std::string(parameter)}});
}

}  // namespace zorv
