/*
 * Asks the configuration for one switch on each call, keeping no copy, and writes a trace line
 * only when the answer is true.
 */
#include "base/foundation/feature.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

static LogCategory logger("util.feature");

bool msPamPrivEscalationFeatureEnabled() {
    const bool enabled = Props().getBool(PN::MICROSOFT_PAM_PRIVILEGE_ESCALATION_ENABLED, false);
    if (enabled) LOG(logger, TRACE, "Feature %s is enabled.", "Microsoft PAM privilege escalation");
    return enabled;
}

}  // namespace zorv
