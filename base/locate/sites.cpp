#include "base/locate/sites.h"

#include <unistd.h>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/ldap/site_info.h"
#include "base/locate/discovery.h"
#include "base/locate/kset.h"
#include "base/locate/network_state.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

std::string fromKset(const char* name) { return loadSettingWithDefault(name, ""); }

}  // namespace

std::string getPreferredSite(std::string_view domain, Deadline deadline) {
    try {
        getDCsForDomain(domain, ServiceType::ldap, GETDC_FLAGS_NONE, deadline);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "getDCsForDomain failed: %s", e.what());
    }
    return getDomainSites(domain, true).preferred;
}

std::string getSiteOfDomain(std::string_view domain) {
    const std::string site = networkState().getSiteMapEntry(domain).SubnetSite;
    return site.empty() ? fromKset("subnetsite") : site;
}

std::string getNextClosestSite(std::string_view domain, bool useKset) {
    if (!Props().getBool(PN::QUORAD_NEXT_CLOSEST_SITE_LOOKUP_ENABLED,
                         defaults::QUORAD_NEXT_CLOSEST_SITE_LOOKUP_ENABLED))
        return {};
    const std::string site = networkState().getSiteMapEntry(domain).NextClosestSite;
    return site.empty() && useKset ? fromKset("subnetsite") : site;
}

DomainSites getDomainSites(std::string_view domain, bool useKset) {
    const SiteMapEntry known = networkState().getSiteMapEntry(domain);
    DomainSites sites{getSiteOverride(domain), known.NextClosestSite};
    if (sites.preferred.empty()) sites.preferred = known.PreferredSite;
    if (!useKset) return sites;
    if (sites.preferred.empty()) sites.preferred = fromKset("site");
    if (sites.nextClosest.empty()) sites.nextClosest = fromKset("nextclosestsite");
    return sites;
}

void updateSites(const DCInfo& dc) {
    // Old controllers name no site, and no controller does for a subnet that belongs to no site.
    if (dc.clientSite.empty()) return;
    const std::string configured = getSiteOverride(dc.forest);
    const SiteMapEntry sites{configured.empty() ? dc.clientSite : configured, dc.clientSite,
                             dc.nextClosestSite};
    networkState().setSiteMapEntry(dc.forest, sites);
    if (geteuid() != 0 || dc.domain != getKsetDomain()) return;
    const struct {
        const char* name;
        const std::string& value;
    } settings[] = {{"site", sites.PreferredSite},
                    {"subnetsite", sites.SubnetSite},
                    {"nextclosestsite", sites.NextClosestSite}};
    for (const auto& [name, value] : settings)
        if (fromKset(name) != value) saveToKset(name, value);
}

}  // namespace zorv
