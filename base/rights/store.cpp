/*
 * Walks from the joined zone up its parent links, opens the store below each zone and reads the
 * change times by which StoreSource chooses between cache and directory. openStoresInTree ties
 * this together: zonesInTree collects the zones, the list is turned round, and OpenStore reads
 * each store. The remaining functions turn the times into text and back, so that a later build can
 * compare them.
 */
#include "base/rights/store.h"

#include <algorithm>

#include "base/directory/bindings.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/file_time.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/ldap/names.h"
#include "base/zones/hierarchy.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

std::string containerDN(std::string_view zoneDN) {
    return makeChildDN(zoneDN, "Authorization", PN::AD_CN);
}

// A classic store has one time for all its parts, behind a colon.
StoreTimes readClassicTimes(const ADObject& container) {
    // With the value "x:25" all three times are 25. Without a colon they are 0, which StoreSource
    // takes for a store that keeps no time.
    const std::string path = container.getString(PN::AD_WBEMPATH);
    const size_t colon = path.find(':');
    const int64_t time = colon == path.npos ? 0 : stringToInt64(path.substr(colon + 1));
    return {time, time, time};
}

StoreTimes readTimes(const ADObject& container, ZoneStyle style) {
    if (style == ZoneStyle::classic) return readClassicTimes(container);
    try {
        return readStoreTimes(container.getString(PN::AD_MSDS_AZAPPLICATIONDATA));
    } catch (const BadDataException& e) {
        LOG(logger, WARN, "Cannot read the change times of %s: %s", container.dn().c_str(),
            e.what());
        // A malformed value costs only the times; the caller still gets the store.
        return {};
    }
}

std::string shown(int64_t fileTime) {
    return timeToString(fileTime == 0 ? 0 : fileTimeToUnixTime(fileTime));
}

struct ZoneTree {
    // The joined zone comes first.
    ADObjectList zones;
    // The last zone names a parent that the directory does not return.
    bool parentIsMissing = false;
};

// The zones are read with `refreshOps`, because a store is found by its zone's present DN.
ZoneTree zonesInTree(ZoneStyle style) {
    const ExtSchemaPtr schema = loadedZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL);
    ADObjectList zones{currentJoinedZone()};
    if (!isUsable(zones.front())) throw NotFoundException("The joined zone was not found");
    std::set<Guid> seen{zones.front().guid()};
    // In classic style the loop never runs, even when the zone has a parent link.
    while (style == ZoneStyle::hierarchical && zones.back().hasValue(PN::ZORV_PARENTLINK)) {
        const ADObject parent = schema->getParentZoneObject(dcBinding(), zones.back(), refreshOps);
        if (!isUsable(parent)) return {zones, /*parentIsMissing=*/true};
        // Parent links that form a circle end the walk here. If A names B and B names A, the
        // result is A, B, and no parent counts as missing.
        if (!seen.insert(parent.guid()).second) break;
        zones.push_back(parent);
    }
    return {zones};
}

}  // namespace

ADObject currentJoinedZone() {
    const ExtSchemaPtr schema = loadedZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL);
    return schema->getZoneObject(schema->getExtensionBinding(), refreshOps);
}

BindingPtr getStoreBinding(std::string_view dn) {
    BindingPtr binding = getAgentBinding(DN::domainFromDN(dn));
    if (!binding) throw BadDataException("unable to find agent");
    return binding;
}

SearchRequest storeSearch(std::string_view zoneDN) {
    return {.filter = "(msDS-AzApplicationName=SystemAuthorization)",
            .base = containerDN(zoneDN),
            .attributes = *getAttributeList(AttrListId::azApplication),
            .scope = Scope::oneLevel};
}

ZoneStore OpenStore(const std::string& zoneDN, CacheOps ops, ZoneStyle style) {
    const BindingPtr binding = getStoreBinding(zoneDN);
    const ADObject container =
        binding->fetch(containerDN(zoneDN), *getAttributeList(AttrListId::azContainer), ops);
    if (!isUsable(container)) throw NotFoundException("Auth store not found");

    const ADObjectList found = binding->search(storeSearch(zoneDN), ops);
    if (found.empty()) throw NotFoundException("store not found for zone " + zoneDN);
    if (found.size() > 1) LOG(logger, DEBUG, "multiple stores found");

    const StoreTimes times = readTimes(container, style);
    LOG(logger, DEBUG, "store %s asgTime %s roleTime %s rightTime %s", container.dn().c_str(),
        shown(times.assignments).c_str(), shown(times.roles).c_str(), shown(times.rights).c_str());
    // When several stores were found, the first one is used.
    return {.zoneDN = zoneDN, .store = found.front(), .times = times};
}

ZoneStores openStoresInTree(ZoneStyle style) {
    auto [zones, parentIsMissing] = zonesInTree(style);
    // From here on the topmost zone comes first and the joined zone last. There is at least the
    // joined zone, so front() and back() below have an element.
    std::ranges::reverse(zones);

    ZoneStores stores;
    for (const ADObject& zone : zones) {
        LOG(logger, DEBUG, "->using store %s\n", zone.dn().c_str());
        // Each zone is checked by itself, because a parent may lie in another domain, which has
        // its own binding.
        const bool online = getStoreBinding(zone.dn())->checkConnection();
        stores.push_back(OpenStore(zone.dn(), online ? directoryOps : refreshOps, style));
        stores.back().zoneName = zone.getString(PN::AD_NAME);
    }
    // The walk stopped at the zone whose parent is missing, and that zone is now the first.
    stores.front().parentIsMissing = parentIsMissing;
    const std::string hostScope =
        loadSettingWithDefault(style == ZoneStyle::hierarchical ? "host" : "hostsid", "");
    // The host's scope goes to the joined zone's store alone. An empty setting adds none.
    if (!hostScope.empty()) stores.back().scopeNames.insert(hostScope);
    return stores;
}

TimesByZone timesOf(const ZoneStores& stores) {
    TimesByZone times;
    for (const ZoneStore& store : stores) times[store.zoneDN] = store.times;
    return times;
}

std::string timesToText(const TimesByZone& times) {
    std::string text;
    for (const auto& [zoneDN, storeTimes] : times)
        text += writeStoreTimes(storeTimes) + " " + zoneDN + "\n";
    return text;
}

TimesByZone timesFromText(std::string_view text) {
    TimesByZone times;
    // The first blank ends the times, so a DN may contain blanks itself: "T CN=My Zone" gives the
    // times T and the DN "CN=My Zone". Lines without a blank and lines that start with '@' are
    // skipped.
    for (const std::string& line : tokenize(text, "\n"))
        if (const size_t blank = line.find(' '); blank != line.npos && !line.starts_with('@'))
            times[line.substr(blank + 1)] = readStoreTimes(line.substr(0, blank));
    return times;
}

}  // namespace zorv::sam
