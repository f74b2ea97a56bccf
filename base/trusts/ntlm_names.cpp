#include "base/trusts/ntlm_names.h"

#include <algorithm>

#include "base/directory/find.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/trusts/trust_object.h"
#include "base/trusts/trust_search.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

// Ranks an entry's NetBIOS name by the forest that holds its object. A TDO in our own forest was
// written by our own administrators.
NtlmNameSource sourceOf(const DomainInfo& entry, const std::vector<DomainInfo>& entries) {
    const std::string holder = holdingDomain(entry);
    const bool isOwn = std::ranges::any_of(
        entries, [&](const DomainInfo& other) { return !other.foreign && other.name == holder; });
    return isOwn ? NtlmNameSource::ownForest : NtlmNameSource::trustedForest;
}

std::string readFlatName(const DomainInfo& entry) {
    LOG(logger, DEBUG, "Checking AD trust info for %s", entry.name.c_str());
    try {
        const ADObject trust = find(entry.dn, trustAttrList(), defaultOps);
        return isUsable(trust) ? trust.getString(PN::AD_FLATNAME) : "";
    } catch (const ZORVException&) {
        LOG(logger, DEBUG, "Can't find trust info for %s", entry.name.c_str());
        return {};
    }
}

void chkNtlmDomainName(DomainInfo& entry, NtlmNameSource source) {
    const char* name = entry.name.c_str();
    if (!entry.ntlmName.empty()) {
        LOG(logger, DEBUG, "Adding %s : %s to NTLM Domain map", name, entry.ntlmName.c_str());
        return ntlmDomainMap().addMap(entry.name, entry.ntlmName, source);
    }
    LOG(logger, DEBUG, "Checking domain map file or auto discovered domain map for %s", name);
    entry.ntlmName = ntlmDomainMap().getNtlmDomain(entry.name);
    if (!entry.ntlmName.empty() || isShuttingDown()) return;
    entry.ntlmName = readFlatName(entry);
    if (!entry.ntlmName.empty()) return ntlmDomainMap().addMap(entry.name, entry.ntlmName, source);
    LOG(logger, INFO,
        "Unable to discover NTLM domain name for %s.Please add it to the domain.conf mapping file",
        name);
}

}  // namespace

void addDomainListToForestNTLMMap(const std::string& forest, Binding* trustedForest) {
    if (forest.empty()) return;
    const std::string dn = DN::dnFromDomain(forest);
    LOG(logger, DEBUG, "addDomainListToForestNTLMMap for Domain %s.", dn.c_str());
    const SearchRequest request{.filter = "(&(objectCategory=crossRef)(nETBIOSName=*))",
                                .base = "CN=Partitions,CN=Configuration," + dn,
                                .attributes = {PN::AD_CN, PN::AD_NETBIOSNAME, PN::AD_NCNAME}};
    const ADObjectList partitions =
        trustedForest ? trustedForest->search(request) : dcBinding()->search(request, defaultOps);
    const NtlmNameSource source =
        trustedForest ? NtlmNameSource::trustedForest : NtlmNameSource::ownForest;
    for (const ADObject& partition : partitions) {
        const std::string domainDN = partition.getString(PN::AD_NCNAME);
        ntlmDomainMap().addMap(DN::isDN(domainDN) ? DN::domainFromDN(domainDN) : "",
                               partition.getString(PN::AD_NETBIOSNAME), source);
    }
}

void addForestDomains(const std::vector<DomainInfo>& entries) {
    for (const DomainInfo& entry : entries)
        ntlmDomainMap().addMap(entry.name, entry.ntlmName, sourceOf(entry, entries));
}

void chkNtlmDomainNames(std::vector<DomainInfo>& entries) {
    LOG(logger, DEBUG, "Discovered Domains (count=%zu)...", entries.size());
    for (DomainInfo& entry : entries) {
        chkNtlmDomainName(entry, sourceOf(entry, entries));
        LOG(logger, DEBUG, "%s : %s", entry.name.c_str(), entry.ntlmName.c_str());
    }
}

}  // namespace zorv
