#include "base/zones/zone_objects.h"

#include "base/directory/find.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/ldap/errors.h"
#include "base/zones/zone_access.h"

namespace zorv {

static LogCategory logger("base.schema");

const AttributeList& getZoneObjectAttributes() {
    static const auto& names = *new AttributeList{
        PN::ZORV_DN,           PN::AD_NAME,        PN::AD_USNCHANGED, PN::AD_CANONICALNAME,
        PN::AD_OBJECTCATEGORY, PN::AD_DESCRIPTION, PN::AD_DISPLAYNAME};
    return names;
}

bool hasZoneMarker(const ADObject& object) {
    return isUsable(object) && object.category() == ZORV_ZONE_CATEGORY &&
           object.getString(PN::AD_DISPLAYNAME).starts_with(ZONE_MARKER_PREFIX);
}

bool isReadable(const ADObject& object) {
    return isUsable(object) && object.hasValue(PN::AD_OBJECTCATEGORY);
}

ADObject fetchComputerZoneObject(const ADBindPtr& binding, const ADObject& zone) {
    const std::string host = loadSettingWithDefault("host", "");
    if (host.empty()) return nullptr;
    const std::string dn = "CN=" + DN::escapeDNString(host) + ":zone,CN=Computers," + zone.dn();
    // A negative entry from the cache would hide a new computer zone for the agent's whole run, so
    // the directory is asked again.
    return fetchThrough(binding, dn, getZoneObjectAttributes(), refreshOps);
}

std::string makeSchemaSpec(std::string_view schemaName, const ADObject& zone) {
    if (!hasZoneMarker(zone)) throw BadDataException(zone.dn() + " has no zone version marker");
    return std::string(schemaName) + ":" +
           zone.getString(PN::AD_DISPLAYNAME).substr(ZONE_MARKER_PREFIX.size());
}

void ExtSchema::loadZoneSettings(const ADObject& zone) {
    const ScopedExtensionsFilter filter(zone, ExtType::anyZone);
    applyExtension(zone, zone);
}

ADObject ExtSchema::getZoneObject(const ADBindPtr& binding, CacheOps ops) {
    const std::string name = getZoneName();
    ADObject zone = fetchThrough(binding ? binding : getExtensionBinding(),
                                 Guid::fromString(name).toDN(), getZoneObjectAttributes(), ops);
    if (!isUsable(zone)) {
        LOG(logger, ERROR, "Can't find my zone object (%s). Don't know what to do.", name.c_str());
        throw NotFoundException("Zone " + name + " not found", 0);
    }
    loadZoneSettings(zone);
    return zone;
}

ADObject ExtSchema::refreshZoneDN(const ADBindPtr& binding) {
    const ADObject zone = fetchThrough(binding, Guid::fromString(getZoneName()).toDN(),
                                       *getMinimalAttrs(), CacheOps::unprepared);
    const std::string formerDN = knownZoneDN();
    if (!isUsable(zone) || equalNoCase(zone.dn(), formerDN)) return zone;
    if (!formerDN.empty())
        LOG(logger, INFO, "Zone %s has moved to %s", formerDN.c_str(), zone.dn().c_str());
    rememberZoneDN(zone.dn());
    return zone;
}

ADObject ExtSchema::fetchOwnZoneObject() {
    if (!joinedDomain()) return nullptr;
    return getZoneObject(getExtensionBinding(), defaultOps);
}

static ADObject fetchParent(ADBindPtr binding, const Guid& guid, const std::string& domain,
                            CacheOps ops) {
    if (joinedDomain()) return findInOwnForest(guid, getZoneObjectAttributes(), ops);
    if (!binding) throw SystemException("There is neither an agent nor a binding");
    if (!isBindingTo(binding, domain)) {
        LOG(logger, DEBUG, "Creating new ADBinding to domain %s to search for parent object.",
            domain.c_str());
        binding = newBindingTo(domain, binding);
    }
    return fetchThrough(binding, guid.toDN(), getZoneObjectAttributes(), ops);
}

ADObject ExtSchema::getParentZoneObject(const ADBindPtr& binding, const ADObject& zone,
                                        CacheOps ops) {
    // The parent's GUID, "@", and its domain.
    const std::string link = zone.getString(PN::ZORV_PARENTLINK);
    const size_t at = link.find('@');
    if (at == link.npos) return nullptr;
    try {
        ADObject parent =
            fetchParent(binding, Guid::fromString(link.substr(0, at)), link.substr(at + 1), ops);
        if (!hasZoneMarker(parent)) return nullptr;
        loadZoneSettings(parent);
        return parent;
    } catch (const ZORVException& error) {
        if (isConnectionFailure(error)) throw;
        LOG(logger, DEBUG, "Can't fetch parent zone %s, skipped.", link.c_str());
        return nullptr;
    }
}

static std::string zoneListFilter(const std::vector<std::string>& markers, std::string_view name) {
    std::string filter = "(&(|(objectCategory=Container)(objectCategory=OrganizationalUnit))(|";
    for (const std::string& marker : markers) filter += "(displayName=" + marker + ")";
    filter += ")";
    if (!name.empty()) filter += "(name=" + DN::escapeLDAPString(name) + ")";
    return filter + ")";
}

// Reads a zone from its own domain, since a global catalog lacks the zone's settings. `controller`
// keeps the binding for the next zone of the same domain.
static ADObject fetchFromOwnDomain(const ADObject& entry, const ADBindPtr& catalog,
                                   ADBindPtr& controller) {
    const std::string domain = DN::domainFromDN(entry.dn());
    if (!isBindingTo(controller, domain)) controller = newBindingTo(domain, catalog);
    return controller->fetch({.dn = entry.dn(), .attributes = getZoneObjectAttributes()});
}

ADObjectList ExtSchema::getZoneList(const ADBindPtr& given, std::string_view name) {
    const ADBindPtr binding = given ? given : dcBinding();
    const bool isCatalog = binding->getFlags();
    const ADObjectList entries =
        binding->search({.filter = zoneListFilter(m_zoneMarkers, name),
                         .attributes = isCatalog ? *getMinimalAttrs() : getZoneObjectAttributes(),
                         .paged = true});
    if (entries.empty()) LOG(logger, DEBUG, "There are no zones");

    ADObjectList zones;
    ADBindPtr controller;
    for (const ADObject& entry : entries) {
        try {
            const ADObject zone =
                isCatalog ? fetchFromOwnDomain(entry, binding, controller) : entry;
            loadZoneSettings(zone);
            zone[PN::ZORV_ZONEGUID] = zone.guid().toString();
            zones.push_back(zone);
            LOG(logger, DEBUG, "found %s %s guid %s", zone.dn().c_str(),
                zone.getString(PN::AD_DISPLAYNAME).c_str(), zone.guid().toRealMSString().c_str());
        } catch (const ZORVException& error) {
            LOG(logger, WARN, "Couldn't fetch zone %s (%s).  Skipping...", entry.dn().c_str(),
                error.what());
        }
    }
    return zones;
}

}  // namespace zorv
