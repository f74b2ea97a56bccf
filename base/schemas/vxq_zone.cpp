// Where a zone and its containers are, and how they are reached.

#include <krb5.h>

#include <set>

#include "base/directory/find.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/kerberos/fips.h"
#include "base/ldap/errors.h"
#include "base/schemas/items.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/vxq_schema.h"
#include "base/schemas/zone_format.h"
#include "base/zones/hierarchy.h"
#include "base/zones/zone_access.h"
#include "base/zones/zone_helpers.h"
#include "base/zones/zone_objects.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// A zone's DN and version are kept for long, so a copy of the zone must be young.
constexpr CacheOps YOUNG_COPY = CacheOps::read | CacheOps::store | CacheOps::refresh;

void logCatalogFailure(const ZORVException& error) {
    if (FIPSHelper::isStarted() && dynamic_cast<const KerberosException*>(&error) &&
        error.rc() == KRB5KDC_ERR_ETYPE_NOSUPP)
        LOG(logger, WARN,
            "Unable to bind to GC as no valid enctypes available.Machine is running in FIPS mode, "
            "ensure AES inter-realm key is setup between GC's domain and joined domain.");
    LOG_DIAG(logger, "GC unavailable (exception type=%s, rc=%d)", error.className(), error.rc());
}

ADObject fetchZone(const std::string& dn, const ADBindPtr& catalog, const ADBindPtr& controller,
                   CacheOps ops) {
    try {
        if (catalog) return fetchThrough(catalog, dn, *getMinimalAttrs(), ops);
    } catch (const ZORVException& error) {
        logCatalogFailure(error);
        if (!controller || controller->getFlags()) throw;
    }
    LOG_DIAG(logger, "Retrieving zone container from DC.");
    return fetchThrough(controller, dn, getZoneObjectAttributes(), ops);
}

// Returns the RDNs that precede the zone's DN in the DN of a category's container.
std::string containerPrefix(std::string_view category, std::string_view mapName) {
    static constexpr struct {
        std::string_view category;
        const char* prefix;
    } ACCOUNTS[] = {
        {AD_USER_CATEGORY, "CN=Users,"},
        {AD_PRINCIPAL_CATEGORY, "CN=Users,"},
        {AD_COMPUTER_CATEGORY, "CN=Computers,"},
        {AD_GROUP_CATEGORY, "CN=Groups,"},
        {AD_LOCAL_USER_CATEGORY, "CN=LocalUsers,"},
        {AD_LOCAL_GROUP_CATEGORY, "CN=LocalGroups,"},
    };
    for (const auto& known : ACCOUNTS)
        if (known.category == category) return known.prefix;

    const NisMap* map = findNisMap(category);
    if (!map)
        throw BadDataException("Bad category for extension object searching: " +
                               std::string(category));
    const std::string_view name = map->container.empty() ? mapName : map->container;
    return (name.empty() ? "" : "CN=" + DN::escapeDNString(name) + ",") + "CN=NisMaps,";
}

// Returns the map's container in the nearest zone that has it, or else its would-be DN in the most
// general zone. Throws when a zone that may have the map could not be read.
std::string nearestMapContainer(const std::string& prefix) {
    std::string candidate;
    const auto zones = loadedZoneHierarchy();
    for (const ExtSchemaPtr& schema : zones->schemas()) {
        if (zones->lacksZoneUpTo(schema->getZoneLevel())) break;
        candidate = prefix + schema->getZoneContainer();
        if (isUsable(find(candidate, *ContainerObjectHelper::getAttrs(), defaultOps)))
            return candidate;
    }
    zones->requireAllZones(prefix);
    return candidate;
}

}  // namespace

std::string VXQSchema::searchZoneContainerInGCorDC(const ADBindPtr& catalog,
                                                   const ADBindPtr& controller,
                                                   CacheOps ops) const {
    if (!catalog && !controller) throw SystemException("Bad bind passed in", 0);
    const std::string guidDN = Guid::fromString(getZoneName()).toDN();
    const ADObject zone = fetchZone(guidDN, catalog, controller, ops);
    if (isUsable(zone)) {
        const std::string category = zone.category();
        if (category == AD_CONTAINER_CATEGORY || category == ZORV_ZONE_CATEGORY) return zone.dn();
        throw BadDataException(zone.dn() + " is no zone");
    }
    LOG(logger, ERROR, "Unable to fetch the zone object for Zone GUID: %s", guidDN.c_str());
    throw ZoneNotFoundException("Unknown zone GUID: " + guidDN, ZoneNotFoundExceptionNoSuchZone);
}

std::string VXQSchema::getZoneContainer(const ADBindPtr& binding, bool verify) {
    if (std::string known = knownZoneDN(); !known.empty()) return known;
    const std::string name = getZoneName();
    if (!binding && !joinedDomain()) {
        LOG(logger, ERROR, "Can't find my zone object without a valid bind");
        throw NotFoundException("Zone " + name + " not found", 0);
    }

    // The DN that the join saved is the fallback. It is not remembered, since the zone may have
    // moved.
    const std::string saved =
        getZoneLevel() == JOINED_ZONE_LEVEL ? loadSettingWithDefault("zonename", "") : "";
    if (!saved.empty() && joinedDomain() && !gcBinding()->isAvailable()) return saved;
    try {
        std::string dn = lookUpZoneDN(binding, verify);
        rememberZoneDN(dn);
        return dn;
    } catch (const ZORVException& error) {
        if (!saved.empty() && !dynamic_cast<const BadDataException*>(&error)) {
            LOG(logger, WARN, "Can't find zone object (%s). Return zone value in kset file.",
                name.c_str());
            return saved;
        }
        LOG(logger, ERROR, "Can't find my zone object (%s). Don't know what to do.", name.c_str());
        if (isConnectionFailure(error)) throw;
        throw NotFoundException("Zone " + name + " not found", 0);
    }
}

std::string VXQSchema::lookUpZoneDN(const ADBindPtr& binding, bool verify) {
    const std::string dn = searchZoneContainerInGCorDC(catalogFor(binding), binding, YOUNG_COPY);
    if (!verify || !isBindingTo(binding, DN::domainFromDN(dn))) return dn;
    // A global catalog learns later than the zone's own domain that the zone has moved.
    const ADObject zone = fetchThrough(binding, Guid::fromString(getZoneName()).toDN(),
                                       getZoneObjectAttributes(), YOUNG_COPY);
    return isUsable(zone) ? zone.dn() : dn;
}

ADObjectList VXQSchema::searchContainer(const ADBindPtr& binding, SearchRequest request,
                                        CacheOps ops) {
    if (auto found = searchIfBaseExists(binding, request, ops)) return std::move(*found);

    // Zones need not have all their containers, but the zone itself may have a new DN.
    refreshZoneDN(binding);
    const std::string formerDN = DN::parent(request.base), zoneDN = knownZoneDN();
    if (zoneDN.empty() || equalNoCase(zoneDN, formerDN)) return {};
    request.base.replace(request.base.size() - formerDN.size(), formerDN.size(), zoneDN);
    return searchThrough(binding, request, ops);
}

std::string VXQSchema::containerName(std::string_view category, const ADBindPtr& binding,
                                     std::string_view mapName) {
    const std::string prefix = containerPrefix(category, mapName);
    if (!joinedDomain()) return prefix + getZoneContainer(binding);
    if (!findNisMap(category)) return prefix + getZoneContainer();
    std::string container = nearestMapContainer(prefix);
    LOG(logger, DEBUG, "Using %s for search base of %s objects", container.c_str(),
        std::string(category).c_str());
    return container;
}

ADBindPtr VXQSchema::getExtensionBinding(const ADBindPtr& given) {
    ADBindPtr binding = !given && joinedDomain() ? dcBinding() : given;
    const std::string domain = DN::domainFromDN(getZoneContainer(binding, /*verify=*/true));
    if (isBindingTo(binding, domain)) {
        LOG(logger, DEBUG, "getExtBind using passed in binding");
    } else if (joinedDomain()) {
        LOG(logger, DEBUG, "getExtBind using adagent's binding");
        binding = getBinding(domain);
    } else if (binding) {
        LOG(logger, DEBUG, "getExtBind creating a new binding since %s != %s or bind %s a GC",
            lower(domain).c_str(), lower(binding->getDomain()).c_str(),
            binding->getFlags() ? "is" : "is not");
        binding = newBindingTo(domain, binding);
    } else {
        throw SystemException("Bad bind passed in", 0);
    }

    if (!m_zoneVersionKnown) {
        const ADObject zone = getZoneObject(binding, YOUNG_COPY);
        m_version2Zone = VXQSchema::getExtType(zone) == ExtType::classic2Zone;
        m_zoneVersionKnown = true;
    }
    return binding;
}

ADObjectList VXQSchema::getZoneList(const ADBindPtr& binding, std::string_view name) {
    ADObjectList zones = ExtSchema::getZoneList(binding, name);
    std::erase_if(zones,
                  [](const ADObject& zone) { return zone.hasValue(PN::ZORV_ZONE_NISDOMAIN); });
    return zones;
}

std::string VXQSchema::getZoneDomainIdMap(const ADObject& zone) const {
    constexpr unsigned LARGEST_ID = 511;
    const std::string text = zone.isNull() ? "" : fetchCramValues(zone, item::DOMAIN_ID_MAP);
    if (text.empty()) return {};

    std::vector<std::string> accepted;
    std::set<std::string> domains;
    std::set<unsigned> ids;
    for (const std::string& entry : splitChar(text, ',')) {
        const size_t equals = entry.find('=');
        const std::string domain = lower(entry.substr(0, equals));
        const auto id =
            equals == entry.npos ? std::nullopt : parseNumber<unsigned>(entry.substr(equals + 1));
        if (domain.empty() || !id || *id > LARGEST_ID) {
            LOG(logger, DEBUG, "Wrong domain id entry: %s", entry.c_str());
        } else if (domains.contains(domain) || ids.contains(*id)) {
            LOG(logger, DEBUG, "Duplicate domain id entry: %s", entry.c_str());
        } else {
            domains.insert(domain);
            ids.insert(*id);
            accepted.push_back(lower(entry));
        }
    }
    return joinStrings(accepted, ",");
}

}  // namespace zorv
