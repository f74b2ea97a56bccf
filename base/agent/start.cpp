#include "base/agent/start.h"

#include <cstdlib>

#include "base/access/legacy_mfa.h"
#include "base/agent/computer_status.h"
#include "base/agent/flush.h"
#include "base/agent/global_catalog.h"
#include "base/agent/machine_password.h"
#include "base/agent/own_zone.h"
#include "base/directory/bindings.h"
#include "base/directory/forget_domains.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/own_computer.h"
#include "base/domains/agent_context.h"
#include "base/domains/alt_upn.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/foundation/version.h"
#include "base/kerberos/machine_credentials.h"
#include "base/locate/discovery.h"
#include "base/locate/kset.h"
#include "base/locate/sites.h"
#include "base/system/command.h"
#include "base/trusts/upn_suffixes.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

// A thread is inside this gate while the first stage connects and while `postStart` runs. A second
// caller returns instead of waiting.
Gate& startGate() {
    static Gate& gate = *new Gate("starting the agent");
    return gate;
}

std::string loadDomain() {
    try {
        return upper(loadSetting("domain"));
    } catch (const ZORVException&) {
        LOG(logger, FATAL, "Missing domain information in /var/velmorix");
        std::exit(1);
    }
}

void warnOfMissingController(const std::string& domain) {
    try {
        if (!getDCFromKset(domain, ServiceType::ldap, /*writable=*/false).empty()) return;
    } catch (const ZORVException&) {
        // A controller that can't be looked up is as good as missing.
    }
    LOG(logger, WARN,
        "Missing domain controller information in /var/velmorix or the domain controller is "
        "blocked");
}

void loadNtlmDomains() {
    try {
        ntlmDomainMap().loadDomainsFile();
    } catch (const ZORVException& e) {
        LOG(logger, WARN,
            "Unable to initialize NTLM domain mapping table from configuration file. Please run "
            "rewick to reload the file after fixing the problem.Detail: %s",
            e.what());
    }
}

// Loads the settings that the agent needs to answer from its caches when no controller can be
// reached.
void loadSettings() {
    const std::string domain = loadDomain();
    warnOfMissingController(domain);
    const std::string site = loadSettingWithDefault("site", "");
    if (site.empty()) LOG(logger, WARN, "Missing site information in /var/velmorix.");
    const SID host(loadSettingWithDefault("hostsid", ""));
    const std::string zone = loadOwnZone();
    LOG(logger, DEBUG, "Connecting to domain %s, site %s, zone name %s ", domain.c_str(),
        site.c_str(), zone.empty() ? "No Zone" : zone.c_str());
    if (domain.empty()) throw BaseException("not joined", result::NOT_JOINED);
    updateJoinedDomain([&](JoinedDomain& joined) {
        joined.domain = domain;
        joined.domainSid = host.empty() ? SID() : host.domainSID();
        joined.site = site;
        joined.zone = zone;
    });
    loadNtlmDomains();
    loadAltUPNFromFile();
}

void setUpKerberos(const JoinedDomain& joined) {
    KerberosContext context = cloneAgentContext();
    context.profileUpdate();
    checkKerberos(krb5_set_default_realm(context, joined.domain.c_str()), "set default realm");
    if (joined.isDaemon) context.setGicCallback(gic_with_keytab_callback);
    setAgentContext(std::move(context));
}

void logOnAndFindSite() {
    getInitCreds({.allowPasswordReset = true});
    findSite();
}

void connectBindings() {
    const Gate::Pass pass = startGate().tryEnter();
    const BindingPtr dc = dcBinding(), gc = gcBinding();
    finishInterruptedChange();
    logOnAndFindSite();
    dc->connect();
    if (usesGcShortcut()) connectGcShortcut();
    reportSuccess(dc->getServer());
}

void reportSites() {
    const JoinedDomainPtr joined = requireJoinedDomain();
    updateInfo2ComputerObject(
        {.preferredSite = joined->site, .subnetSite = getSiteOfDomain(joined->domain)});
}

void stayPartiallyStarted(const char* reason) {
    try {
        LOG(logger, INFO, "start: Problem connecting to DC %s (%s), will retry later",
            dcBinding()->getServer().c_str(), reason);
        dcBinding()->unexpectedDisconnect(reason);
        gcBinding()->unexpectedDisconnect(reason);
    } catch (const ZORVException& e) {
        LOG(logger, ERROR, "Internal error: failed to initialize DC, GC bindings (reason:%s)",
            e.what());
    }
    LOG(logger, DEBUG, "===Agent: Partially started===");
}

void saveForest(const std::string& forest) {
    try {
        saveSetting("forest", forest, SettingAccess::open, /*retryOnFailure=*/true);
    } catch (const IOException& e) {
        LOG(logger, INFO, "Failed to save forest setting: %s", e.what());
    }
}

void readForest() {
    const ADObject root = dcBinding()->fetch({}, CacheOps::none);
    if (!isUsable(root))
        throw BaseException("Can't get root object from DC", result::NETWORK_ERROR);
    const std::string forest = DN::domainFromDN(root.getString(PN::AD_ROOTDOMAINNAMINGCONTEXT));
    const std::string configNC = root.getString("configurationNamingContext");
    updateJoinedDomain([&](JoinedDomain& joined) {
        joined.forest = forest;
        joined.configNC = configNC;
    });
    LOG(logger, DEBUG, "Forest root is %s", forest.c_str());
    saveForest(forest);
}

void saveHostSid() {
    try {
        saveSetting("hostsid", findComputer(nullptr, UseCache::yes).sid().toMSString(),
                    SettingAccess::open, /*retryOnFailure=*/true);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Unable to populate computer sid file: %s", e.what());
    }
}

// Runs after each load of the zone hierarchy that didn't fail.
void onZonesLoaded(bool changed) {
    if (!requireJoinedDomain()->isDaemon) return;
    if (changed) {
        requireCacheFlush();
        ScheduleBGAllCacheFlush();
    }
    RefreshMfaGroups();
}

}  // namespace

void startAgent() {
    LOG(logger, INFO, "===Agent Starting===");
    LOG(logger, INFO, "Version: %s", productVersionText().c_str());
    loadSettings();
    setUpKerberos(*requireJoinedDomain());
    // The configuration may have changed since the last run.
    if (requireJoinedDomain()->isDaemon) forgetClosedDomains();
    LOG(logger, DEBUG, "Re-establishing join to %s", joinedDomainName().c_str());
    try {
        connectBindings();
        postStart();
        saveGlobalCatalog();
        reportSites();
    } catch (const ZORVException& e) {
        stayPartiallyStarted(e.what());
    }
}

void postStart() {
    if (isStarted() || joinedDomainName().empty()) return;
    const Gate::Pass pass = startGate().tryEnter();
    if (!pass || isStarted()) return;
    const bool isDaemon = requireJoinedDomain()->isDaemon;
    logOnAndFindSite();
    // Disconnecting takes a binding out of disconnected mode, so that its next operation connects.
    for (const BindingPtr& binding : {dcBinding(), gcBinding()})
        if (!binding->isConnected()) binding->disconnect();
    readForest();
    if (isDaemon) searchAndStoreGUID();
    updateLocalAltUPNAndKset();
    setStarted(true);
    LOG(logger, INFO, "===Agent start-up complete===");

    loadZoneHierarchyUntilComplete(onZonesLoaded);
    if (!isDaemon) return;
    if (isCacheFlushRequired()) ScheduleBGAllCacheFlush();
    saveHostSid();
    DynamicDnsUpdate();
}

void shutDownAgent() {
    LOG(logger, INFO, "agent shutting down");
    setShuttingDown(true);
}

}  // namespace zorv
