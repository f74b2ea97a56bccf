/*
 * Runs one balancing pass over the binding table. For a binding, `balance` asks
 * `findBetterController` for a target and lets `moveBinding` connect a new binding to it and swap
 * that in. The pass collects the switched controllers, then adopts a changed site, writes both to
 * the computer object and announces the controllers. A swap that open searches prevent ends the
 * loop early, and the result tells the caller so.
 */
#include "base/agent/load_balancing.h"

#include "base/agent/computer_status.h"
#include "base/agent/switched_controllers.h"
#include "base/directory/bindings.h"
#include "base/directory/own_computer.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/kdc_servers.h"
#include "base/locate/dc_info.h"
#include "base/locate/sites.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

// `deferred` means that the better controller was reached but open searches prevented the swap.
// `none` covers a binding that stays, a failure, and a controller that doesn't show the computer
// object yet.
enum class Move { none, done, deferred };

bool forceRefreshBinding(const ADHealingBinding& binding) {
    if (!Props().getBool(PN::QUORAD_BINDING_REFRESH_FORCE, false)) return false;
    const int64_t interval = Props().getTime(PN::QUORAD_BINDING_REFRESH_INTERVAL, 'm', 30);
    // The age is compared in seconds. With the default of 30 minutes, a connection that is 1799
    // seconds old stays, and one that is 1800 seconds old is refreshed.
    if (interval > wallSeconds() - binding.getConnectTime()) return false;
    LOG(logger, DEBUG, "Load balancing: Force refresh of local site AD bind: %s",
        binding.getServer().c_str());
    return true;
}

// The controller that the binding should move to; empty when it stays.
std::string findBetterController(const ADHealingBinding& binding) {
    const std::string server = binding.getServer(), domain = binding.getDomain();
    if (!binding.isConnected() || server.empty()) return {};
    // The age matters only for a controller in the host's site. A binding to another site goes on
    // to the search however new it is.
    if (getDCInfo(server, Sniff::ifNeeded)->has(DS_CLOSEST) && !forceRefreshBinding(binding)) {
        LOG(logger, DEBUG, "RB: DC %s is in our site", server.c_str());
        return {};
    }
    const std::string best = getBestLocalSiteDC(domain, binding.getFlags());
    if (best.empty())
        LOG(logger, DEBUG, "RB: no live DCs in local site for domain %s", domain.c_str());
    return best;
}

// Connects and checks the new binding before it replaces the old one, so a failure on the way
// leaves the current connection in use. Exceptions go to `balance`.
Move moveBinding(ADHealingBinding& binding, const std::string& best) {
    const std::string server = binding.getServer(), domain = binding.getDomain();
    const bool isCatalog = binding.getFlags();
    const auto next = std::make_shared<ADBinding>(
        ADTarget{.domain = domain, .globalCatalog = isCatalog, .server = best},
        binding.getCCacheName(), binding.getKerberosContext());
    next->setGicCallback(binding.getKerberosContext()->gicCallback());
    // Failover is off because only `best` is wanted here, not some other controller that answers.
    next->connect(best, {}, Failover::no);
    // The computer object is expected only in the joined domain and in a global catalog, so a
    // binding to another domain skips this test. The object may not have replicated to `best` yet,
    // and the binding then stays where it is.
    if ((isCatalog || domain == joinedDomainName()) && !isMachineAccountEnabled(next.get())) {
        LOG(logger, DEBUG, "RB: Cannot see our computer object yet on: %s", best.c_str());
        return Move::none;
    }
    // A search may have started since the test at the beginning of the pass. The new binding is
    // then dropped and the old one stays.
    if (!binding.setBindingUnlessSearching(next)) {
        LOG(logger, DEBUG, "deferring switch for %s from %s to %s - %d active searches\n",
            domain.c_str(), server.c_str(), best.c_str(), getActiveSearchCount());
        return Move::deferred;
    }
    LOG(logger, INFO, "RB: Switch to DC in local site: domain=%s, currDC=%s newDC=%s",
        domain.c_str(), server.c_str(), best.c_str());
    return Move::done;
}

// Standard exceptions end here, so that a failure in one domain doesn't keep the following
// bindings from their turn.
Move balance(ADHealingBinding& binding) {
    std::string best;
    try {
        best = findBetterController(binding);
        if (!best.empty()) return moveBinding(binding, best);
    } catch (const KerberosException& e) {
        // A clock error gets a warning because an administrator has to correct the time.
        if (isClockError(e.rc()))
            LOG(logger, WARN,
                "RB: Fail to switch to DC in local site due to clock skew too great between this "
                "machine and the DC(%s). Please enable NTP or synchronize this system's time to "
                "the domain controller.",
                best.c_str());
        else
            LOG(logger, DEBUG, "RB caught kerberos exception: %s, rc: %d. Continuing...", e.what(),
                e.rc());
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "RB caught exception: %s. Continuing...", e.what());
    }
    return Move::none;
}

// Records a change of the host's preferred site and returns the sites to report. Returns an empty
// status when the site is unchanged.
ComputerStatus followPreferredSite() {
    const JoinedDomainPtr joined = requireJoinedDomain();
    std::string preferred;
    // After a failure `preferred` stays empty, which counts as an unchanged site below.
    try {
        preferred = getPreferredSite(joined->domain);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "RB caught exception: %s. Continuing...", e.what());
    }
    LOG(logger, DEBUG, "ADAgent current site = %s", joined->site.c_str());
    LOG(logger, DEBUG, "ADAgent preferred site = %s", preferred.c_str());
    if (preferred.empty() || preferred == joined->site) return {};
    updateJoinedDomain([&](JoinedDomain& facts) { facts.site = preferred; });
    return {.preferredSite = preferred, .subnetSite = getSiteOfDomain(joined->domain)};
}

}  // namespace

bool refreshBindings() {
    // With a search open nothing could be swapped, so the pass ends before it contacts a
    // controller, and asks to be repeated.
    if (getActiveSearchCount() != 0) return true;
    NamesByRealm switched;
    bool deferred = false;
    for (const auto& [key, binding] : getBindings()) {
        // After one deferral the open searches would hold up the other bindings too. The switches
        // made so far are still reported below.
        if (deferred || isShuttingDown()) break;
        const Move move = balance(*binding);
        deferred = move == Move::deferred;
        // Global catalogs, whose flags are nonzero, are left out. The server is read after the
        // move and is therefore the new one.
        if (move == Move::done && !binding->getFlags())
            switched[binding->getDomain()].push_back(binding->getServer());
    }
    ComputerStatus status = followPreferredSite();
    if (const auto own = switched.find(joinedDomainName()); own != switched.end())
        status.currentDC = own->second.front();
    if (!status.currentDC.empty() || !status.subnetSite.empty()) updateInfo2ComputerObject(status);
    announceControllers(switched);
    LOG(logger, DEBUG, "ADAgent::refreshBindings -- ending (fastReschedule = %s)",
        deferred ? " true" : "false");
    return deferred;
}

}  // namespace zorv
