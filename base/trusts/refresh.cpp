#include "base/trusts/refresh.h"

#include <algorithm>
#include <set>

#include "base/directory/bindings.h"
#include "base/directory/forget_domains.h"
#include "base/domains/alt_upn.h"
#include "base/domains/closed_domains.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/domains/trusts_cache.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/trusts/domain_dump.h"
#include "base/trusts/ntlm_names.h"
#include "base/trusts/trust_discovery.h"
#include "base/trusts/upn_suffixes.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

// The refresh of a large forest takes minutes.
constexpr std::chrono::minutes LONGEST_WAIT_FOR_OTHER_REFRESH{10};

void install(DomainList list, const char* title) {
    setDomainList(list);
    DumpDomainList(title, "", list);
}

bool trustLocalDomainOnly() {
    if (!Props().getBool(PN::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY,
                         defaults::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY))
        return false;
    LOG(logger, INFO, "velmorix.conf set to disable domain trust discovery  (%s = true)",
        PN::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY);
    const JoinedDomainPtr joined = requireJoinedDomain();
    try {
        addDomainListToForestNTLMMap(joined->forest, nullptr);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Failed to get NTLM names for domain %s: %s", joined->domain.c_str(),
            e.what());
    }
    const DomainInfo entry{.dn = DN::dnFromDomain(lower(joined->domain)),
                           .name = joined->domain,
                           .sid = joined->domainSid,
                           .trustAttributes = TRUST_WITHIN_FOREST,
                           .trustDirection = TrustDirection::twoWay,
                           .trustType = TrustType::uplevel,
                           .ntlmName = ntlmDomainMap().getNtlmDomain(joined->domain)};
    install(DomainList({entry}, OutboundTrusts::none), "Did not search for trusted domains");
    return true;
}

// Installs the readable entries of the trusts cache. Returns whether the cache was complete.
bool useTrustsCache() {
    const CachedTrusts cached = ReadTrustsCache();
    if (cached.entries.empty()) return false;
    addForestDomains(cached.entries);
    install(DomainList(cached.entries), "Using domainInfoMap from cache");
    if (cached.complete) updateAltUPN4LocalForest();
    return cached.complete;
}

std::vector<DomainInfo> sortedByName(std::vector<DomainInfo> entries) {
    std::ranges::stable_sort(entries, {}, &DomainInfo::name);
    return entries;
}

// Whether the search has found anything that the current list doesn't say. Where it has failed, it
// has taken over the entries of that list.
bool isNews(const DiscoveredDomains& found, const DomainList& current) {
    return sortedByName(found.entries) != sortedByName(current.entries());
}

void install(const DiscoveredDomains& found) {
    std::set<std::string> names;
    for (const DomainInfo& entry : found.entries) names.insert(entry.name);
    recordTrusts(found.gone, names);
    WriteTrustsCache(found.entries);
    install(DomainList(found.entries, found.outbound), "Update domain object list complete");
}

}  // namespace

bool updateDomainInfoMap() {
    static Gate& gate = *new Gate("refreshing the domain list");
    LOG(logger, DEBUG, "start updateDomainInfoMap");
    const Gate::Pass pass = gate.enter(Deadline::after(LONGEST_WAIT_FOR_OTHER_REFRESH));
    if (trustLocalDomainOnly()) {
        forgetClosedDomains();
        return true;
    }
    if (getAltUpnMap()->empty()) loadAltUPNFromFile();
    if (getDomainList()->empty() && useTrustsCache()) return false;
    if (!isConnected())
        throw TryAgainException(
            "Skipping trusted domains update because the system is in disconnected mode");

    const DomainListPtr current = getDomainList();
    const DiscoveredDomains found = discoverDomains(*current);
    if (found.entries.empty()) {
        LOG(logger, WARN, "Unable to discover any trusted domains including our own!");
        throw TryAgainException("No trusts found.");
    }
    LOG(logger, DEBUG, "Trusted domain count: Current=%zu New=%zu", current->size(),
        found.entries.size());
    if (found.failures > 0)
        LOG(logger, INFO, "Trusted domain discovery completed with %d failures", found.failures);
    const bool hasNews = isNews(found, *current);
    if (hasNews || found.failures == 0) install(found);
    updateAltUPNSuffixList();
    forgetClosedDomains();
    if (!hasNews && found.failures > 0)
        throw TryAgainException("New trusted domain info discarded due to failures");
    return found.failures == 0;
}

}  // namespace zorv
