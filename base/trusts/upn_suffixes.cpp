#include "base/trusts/upn_suffixes.h"

#include "base/directory/bindings.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/trusts/forest_trust_info.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.altupn");

using Suffixes = std::vector<std::string>;

Suffixes readLocalSuffixes(const JoinedDomain& joined) {
    const ADObject partitions =
        dcBinding()->fetch("CN=Partitions,CN=Configuration," + DN::dnFromDomain(joined.forest),
                           {PN::AD_UPNSUFFIXES}, refreshOps);
    Suffixes suffixes;
    if (!isUsable(partitions)) return suffixes;
    for (const std::string& suffix : partitions[PN::AD_UPNSUFFIXES]) {
        if (equalNoCase(suffix, joined.forest) || equalNoCase(suffix, joined.domain)) continue;
        suffixes.push_back(lower(suffix));
        LOG(logger, DEBUG, "ALTUPN for local forest %s: %s\n", joined.forest.c_str(),
            suffix.c_str());
    }
    return suffixes;
}

Suffixes publishedSuffixes(const DomainInfo& forest) {
    LOG(logger, DEBUG, "Trying to retrieve ALTUPN suffix list for foreign forest %s",
        lower(forest.name).c_str());
    Suffixes suffixes;
    try {
        const TrustForestTrustInfo info(forest.forestTrustInfo);
        for (const std::string& suffix : info.suffixes()) suffixes.push_back(lower(suffix));
    } catch (const BadDataException&) {
        // The forest has none, as with any other malformed value.
    }
    return suffixes;
}

AltUpnMap suffixesOfTrustedForests(const DomainList& domains) {
    LOG(logger, DEBUG, "The total size of list of trusted domain objects is: %zu", domains.size());
    const auto before = getAltUpnMap();
    AltUpnMap map;
    for (const DomainInfo& entry : domains) {
        const std::string name = lower(entry.name);
        if (!entry.forestTrustInfo.empty())
            map[name] = publishedSuffixes(entry);
        else if (const auto known = before->find(name); known != before->end())
            map.insert(*known);
    }
    return map;
}

}  // namespace

std::optional<Suffixes> fetchAltUPN4LocalForest() {
    LOG(logger, DEBUG, "Retrieving alternate UPN suffix list from the local forest...");
    if (!Props().getBool(PN::QUORAD_LOCAL_FOREST_ALTUPN_LOOKUP, true)) {
        LOG(logger, DEBUG, "Local forest ALTUPN lookup is disabled, skip it.");
        return Suffixes();
    }
    const JoinedDomainPtr joined = requireJoinedDomain();
    if (joined->forest.empty()) return std::nullopt;
    try {
        return readLocalSuffixes(*joined);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Can't find partition info for local forest %s: %s",
            joined->forest.c_str(), e.what());
        return std::nullopt;
    }
}

bool updateAltUPN4LocalForest() {
    LOG(logger, DEBUG, "Updating local forest only ALTUPN suffix list in memory...");
    std::optional<Suffixes> suffixes = fetchAltUPN4LocalForest();
    if (!suffixes) {
        LOG(logger, DEBUG,
            "Network is not healthy or we are in disconnected mode. No updating to local forest "
            "only ALTUPN suffix list.");
        return false;
    }
    setAltUpnSuffixes(requireJoinedDomain()->forest, std::move(*suffixes));
    LOG(logger, DEBUG, "Updated local forest only ALTUPN suffix in memory.");
    return true;
}

void updateLocalAltUPNAndKset() {
    LOG(logger, DEBUG, "Updating local forest only ALTUPN suffix list in memory and Kset...");
    if (updateAltUPN4LocalForest()) writeAltUPNToFile();
}

void updateAltUPNSuffixList() {
    LOG(logger, DEBUG, "Updating ALTUPN suffix list...");
    const DomainListPtr domains = getDomainList();
    // Without a list it isn't known yet which forests are trusted.
    if (domains->empty()) return updateLocalAltUPNAndKset();
    const std::string localForest = requireJoinedDomain()->forest;
    LOG(logger, DEBUG, "Trying to retrieve ALTUPN suffix list for the local forest %s",
        localForest.c_str());
    std::optional<Suffixes> local = fetchAltUPN4LocalForest();
    if (!local || !isConnected()) {
        LOG(logger, DEBUG, "No update to ALTUPN suffix list in disconnected mode!");
        return;
    }
    AltUpnMap map = suffixesOfTrustedForests(*domains);
    map[lower(localForest)] = std::move(*local);
    for (auto& [forest, suffixes] : map)
        std::erase_if(suffixes, [&](const std::string& suffix) { return domains->find(suffix); });
    setAltUpnMap(std::move(map));
    LOG(logger, DEBUG, "Updated ALTUPN suffix list in memory.");
    writeAltUPNToFile();
    LOG(logger, DEBUG, "Updated ALTUPN suffix list to kset.");
}

}  // namespace zorv
