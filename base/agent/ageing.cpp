#include "base/agent/ageing.h"

#include "base/agent/computer_status.h"
#include "base/agent/global_catalog.h"
#include "base/agent/machine_password.h"
#include "base/agent/start.h"
#include "base/agent/switched_controllers.h"
#include "base/directory/bindings.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/own_computer.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/logger.h"
#include "base/foundation/runqueue.h"
#include "base/kerberos/kdc_servers.h"
#include "base/locate/discovery.h"
#include "base/logon/renewal.h"
#include "base/rights/reload.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

// Runs one step of the pass, whose failure must not keep the other steps from running.
template <class Step>
void logFailureOf(const Step& step) {
    try {
        step();
    } catch (const KerberosException& e) {
        if (isClockError(e.rc()))
            LOG(logger, WARN,
                "Couldn't age bindings due to clock skew too great between this machine and the "
                "current DC(%s). Please enable NTP or synchronize this system's time to the domain "
                "controller.",
                dcBinding()->getServer().c_str());
        else
            LOG(logger, DEBUG, "Couldn't age bindings. caught kerberos exception: %s, rc: %d",
                e.what(), e.rc());
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Couldn't age bindings.  Probably disconnected: %s", e.what());
    }
}

void renewMachineTicket() {
    try {
        finishInterruptedChange();
        getInitCreds({.checkStale = true, .force = isReacquireTGTWanted()});
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Unable to refresh computer credentials: %s", e.what());
    }
}

// Probes the domain's controllers, ignoring what the locator has cached about them, and returns the
// best. Returns nothing when no controller answers.
std::optional<std::string> probeBestController(const std::string& domain, ServiceType service) {
    try {
        const ServerList servers = getDCsForDomain(domain, service, GETDC_FLAGS_DONT_READ_CACHE);
        if (!servers.empty()) return servers.front().name;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "getDCsForDomain failed : %s", e.what());
    }
    return std::nullopt;
}

// Chooses the server to which a binding in disconnected mode should reconnect. An empty name leaves
// the choice to the binding. Returns nothing when no server answers.
std::optional<std::string> chooseServer(const VEDezurBinding& binding) {
    const bool isCatalog = binding.getFlags();
    if (!binding.allowDCFailover()) {
        const std::string server = binding.getServer();
        LOG(logger, DEBUG, "Try reconnect to the same %s: %s", isCatalog ? "GC" : "DC",
            server.c_str());
        return server;
    }
    if (!isCatalog) return probeBestController(binding.getDomain(), ServiceType::ldap);
    const std::string forest = requireJoinedDomain()->forest;
    LOG(logger, DEBUG, "ageBindings: ServiceType::GC uses forest name %s", forest.c_str());
    return usesGcShortcut() ? findShortcutGc() : probeBestController(forest, ServiceType::gc);
}

// Closes the binding's connection if it is idle, or reconnects the binding if it is in disconnected
// mode. Returns whether it has left disconnected mode.
bool age(VEDezurBinding& binding) {
    binding.age();
    if (binding.isAvailable()) return false;
    const std::optional<std::string> server = chooseServer(binding);
    if (!server || isShuttingDown()) return false;
    logFailureOf([] { getInitCreds({.force = isReacquireTGTWanted()}); });
    binding.tryReconnect(*server);
    return binding.isConnected();
}

// Checks that the joined domain's new controller knows this computer, and reports the change of
// controller. Otherwise puts the binding back into disconnected mode and returns false.
bool acceptOwnController(VEDezurBinding& binding) {
    if (!isMachineAccountEnabled(&binding)) {
        binding.unexpectedDisconnect("machine not synced");
        return false;
    }
    updateInfo2ComputerObject({.currentDC = binding.getServer()});
    sam::ScheduleBGRefresh("ADAgent:onConnect");
    return true;
}

// Ages all bindings except the global catalog's. Returns the controllers of the bindings that have
// left disconnected mode.
NamesByRealm ageDomainBindings() {
    NamesByRealm reconnected;
    for (const auto& entry : getBindings()) {
        const BindingPtr& binding = entry.second;
        if (binding->getFlags() || isShuttingDown()) continue;
        logFailureOf([&] {
            if (!age(*binding) || (binding == dcBinding() && !acceptOwnController(*binding)))
                return;
            const std::string domain = binding->getDomain();
            LOG(logger, DEBUG, "Domain %s switched from disconnected to connected!",
                domain.c_str());
            reconnected[domain].push_back(binding->getServer());
        });
    }
    return reconnected;
}

void ageGlobalCatalogBinding() {
    if (!isShuttingDown() && age(*gcBinding())) saveGlobalCatalog();
}

// Users' tickets may have come near their end while no controller answered.
void scheduleCredentialRenewal() {
    const auto renew = [] {
        if (!joinedDomain() || isShuttingDown()) return;
        KerberosContext context = cloneAgentContext();
        renewKrb5Credentials(context);
    };
    try {
        if (postEvent("BGKrb5CredRenew", {}, renew, /*deDup=*/true, /*periodic=*/false,
                      "bg-SECOND"))
            LOG(logger, DEBUG, "Posted Kerberos credential renewal task to runQueue.");
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Cannot post Kerberos credential renewal task: %s", e.what());
    }
}

void TimeWorkerAgeBindings() {
    if (!joinedDomain()) return;
    LOG(logger, DEBUG, "Starting ageBindings...");
    logFailureOf(ageBindings);
    LOG(logger, DEBUG, "Finished ageBindings");
}

}  // namespace

void ageBindings() {
    const BindingPtr own = dcBinding();
    if (own->isAvailable() && !isShuttingDown()) renewMachineTicket();
    const NamesByRealm reconnected = ageDomainBindings();
    logFailureOf(ageGlobalCatalogBinding);
    if (own->isAvailable() && !isShuttingDown()) logFailureOf(postStart);
    announceControllers(reconnected);
    if (own->isAvailable() && !reconnected.empty()) scheduleCredentialRenewal();
}

bool scheduleAgeBindings(std::chrono::seconds interval) {
    const bool periodic = interval.count() != 0;
    return postEvent(periodic ? "TimeWorkerAgeBindings" : "FastAgeBindings", interval,
                     TimeWorkerAgeBindings, /*deDup=*/true, periodic, "bg-MAIN");
}

void disconnectBindings() {
    LOG(logger, DEBUG, "ADAgent::disconnectBindings -- starting");
    for (const auto& [domain, binding] : getBindings()) {
        try {
            binding->unexpectedDisconnect("Network Change");
        } catch (const ZORVException& e) {
            LOG(logger, WARN, "Cannot disconnect all bindings: %s: %s", domain.c_str(), e.what());
        }
    }
    LOG(logger, DEBUG, "ADAgent::disconnectBindings -- ending");
}

}  // namespace zorv
