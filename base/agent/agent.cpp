#include "base/agent/agent.h"

#include <atomic>

#include "base/agent/layers.h"
#include "base/directory/caches.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/machine_credentials.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

std::mutex creation;
std::atomic<ADAgent*> theAgent{nullptr};

}  // namespace

ADAgent* ADAgent::getAgent(bool create, bool daemon) {
    if (!create) return theAgent;
    const std::lock_guard hold(creation);
    if (!theAgent) theAgent = new ADAgent(daemon);
    return theAgent;
}

ADAgent::ADAgent(bool daemon) {
    JoinedDomain facts{.forest = upper(loadSettingWithDefault("forest", "")),
                       .isDaemon = daemon,
                       .startTime = wallSeconds()};
    if (daemon) {
        facts.principal = getComputerPrincipal();
        facts.ccacheName = getMachineCCacheName();
    }
    startLayers();
    setAgentContext(KerberosContext());
    setShuttingDown(false);
    setJoinedDomain(std::move(facts));
    if (daemon) openCaches();
}

ADAgent::~ADAgent() {
    LOG(logger, INFO, "===Agent shutting down===");
    setStarted(false);
    stopLayers();
    setJoinedDomain(std::nullopt);
    setShuttingDown(false);
    theAgent = nullptr;
    LOG(logger, INFO, "===Agent shut down===");
}

std::string ADAgent::getAuxText() const {
    const std::lock_guard hold(m_auxTextMutex);
    return m_auxText;
}

void ADAgent::setAuxText(std::string text) {
    const std::lock_guard hold(m_auxTextMutex);
    m_auxText = std::move(text);
}

}  // namespace zorv
