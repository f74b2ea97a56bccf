#include "base/agent/switched_controllers.h"

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/system/host_names.h"

namespace zorv {

static LogCategory logger("base.adagent");

void announceControllers(const NamesByRealm& controllers) {
    if (controllers.empty() || !Props().getBool(PN::QUORAD_DC_SWITCH_UPDATE_KRB5_CONF, true))
        return;
    try {
        updateKrb5Conf({.hostName = joinedHostName(),
                        .domain = joinedDomainName(),
                        .extraServers = controllers});
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Unable to add the new domain controllers to krb5.conf: %s", e.what());
    }
}

}  // namespace zorv
