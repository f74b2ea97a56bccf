/*
 * Picks the first kpasswd server that discovery returns and enters it as the domain's forced KDC.
 * The pin saves the settings, changes them and puts them back.
 */
#include "base/tickets/kpasswd_server.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/locate/discovery.h"
#include "base/locate/thread_context.h"

namespace zorv {

static LogCategory logger("base.adagent.pwdchange");

// A failed discovery is only logged, so the password change goes on without a pin.
void setKPasswdServer(std::string_view domain) {
    try {
        const ServerList servers = getDCsForDomain(domain, ServiceType::kpasswd);
        if (servers.empty()) return;
        setForcedKdc(domain, servers.front().name);
        getCacheAccess().locatorMode = false;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "getDCsForDomain failed : %s", e.what());
    }
}

void clearKPasswdServer() {
    getCacheAccess().forcedKdcs.clear();
    getCacheAccess().locatorMode = false;
}

// The initializers copy the old settings before the body changes them.
KPasswdServerPin::KPasswdServerPin(std::string_view domain)
    : m_forcedKdcs(getCacheAccess().forcedKdcs), m_locatorMode(getCacheAccess().locatorMode) {
    setKPasswdServer(domain);
}

KPasswdServerPin::~KPasswdServerPin() {
    // Restoring the whole map lets pins nest, if they end in reverse order.
    getCacheAccess().forcedKdcs.swap(m_forcedKdcs);
    getCacheAccess().locatorMode = m_locatorMode;
}

}  // namespace zorv
