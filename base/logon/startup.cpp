#include "base/logon/startup.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/logon/outcome.h"

namespace zorv {

static LogCategory logger(LOGON_LOG);

void startLogon() {
    if (msPamPrivEscalationFeatureEnabled()) return;
    for (const char* key : {PN::QUORAD_VALIDATE_KDC, PN::KRB5_VERIFY_CREDENTIALS})
        if (!Props().getBool(key, true))
            LOG(logger, WARN,
                "%s is false: whoever can answer in the place of a KDC can log on as any user",
                key);
}

}  // namespace zorv
