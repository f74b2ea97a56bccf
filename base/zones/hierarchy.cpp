// The queries of ZoneHierarchy. Loading and publishing are in current_hierarchy.cpp.

#include "base/zones/hierarchy.h"

#include <ldap.h>

#include <algorithm>
#include <ranges>

#include "base/directory/bindings.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/zones/schema_registry.h"

namespace zorv {

static LogCategory logger("base.zonehier");

static ADObject copyOf(const ADObject& object) {
    return object.isNull() ? nullptr : object.clone();
}

ZoneHierarchy::ZoneHierarchy(Contents contents) : m_contents(std::move(contents)) {
    for (ADObject* object : {&m_contents.zone, &m_contents.computerZone, &m_contents.computer})
        *object = copyOf(*object);
    for (const ExtSchemaPtr& schema : m_contents.levels)
        if (schema) m_schemas.push_back(schema);
}

void ZoneHierarchy::requireAllZones(std::string_view sought) const {
    if (!lacksZone()) return;
    throw LDAPException(VS("The zone at level %d could not be read, and may have data of %s",
                           *m_contents.missingLevel, std::string(sought).c_str()),
                        LDAP_UNAVAILABLE);
}

const ExtSchemaPtr& ZoneHierarchy::getSchema(int level) const {
    if (level < 0 || level > getSchemaDepth()) throw SystemException("Cannot load parent zones", 0);
    return m_contents.levels[level];
}

int ZoneHierarchy::getSchemaDepth(const ExtSchema& schema) const {
    for (int level = 0; level <= getSchemaDepth(); ++level)
        if (getSchema(level).get() == &schema) return level;
    return -1;
}

ADObject ZoneHierarchy::zone() const { return copyOf(m_contents.zone); }
ADObject ZoneHierarchy::computerZone() const { return copyOf(m_contents.computerZone); }
ADObject ZoneHierarchy::computer() const { return copyOf(m_contents.computer); }

int ZoneHierarchy::getZoneDepth(const ADObject& extension) const {
    const std::string dn = extension.dn();
    LOG(logger, TRACE, "getZoneDepth %s, category %s", dn.c_str(), extension.category().c_str());
    if (m_contents.zone.isNull()) {
        LOG(logger, TRACE,
            "Auto Zone or Null zone does not have extension, returning -1 zone depth");
        return -1;
    }
    const std::string container = DN::parent(dn);
    if (!startsWith(container, "CN=Users,", Case::ignored) &&
        !startsWith(container, "CN=Groups,", Case::ignored))
        return JOINED_ZONE_LEVEL;

    const std::string zoneDN = DN::parent(container);
    for (int level = 0; level <= getSchemaDepth(); ++level) {
        const ExtSchemaPtr& schema = getSchema(level);
        if (!schema || !equalNoCase(schema->getZoneContainer(), zoneDN)) continue;
        LOG(logger, TRACE, "getZoneDepth %d", level);
        return level;
    }
    return -1;
}

void ZoneHierarchy::addZoneAttributes(std::string_view category, AttributeList& names) const {
    AttributeList wanted;
    for (const ExtSchemaPtr& schema : m_schemas) schema->addMapAttributes(category, wanted);
    for (const std::string& name : wanted) {
        if (listContains(names, name, Case::exact)) continue;
        LOG(logger, DEBUG, "add %s attribute: %s", std::string(category).c_str(), name.c_str());
        names.push_back(name);
    }
}

std::string ZoneHierarchy::getDomainIdFromMap(std::string_view domain) const {
    if (!isHierarchical()) return {};
    const std::string start = lower(domain) + "=";
    std::set<std::string> ids;
    for (const ExtSchemaPtr& schema : m_schemas)
        for (const auto& entry :
             tokenize(schema->getZoneDomainIdMap(schema->fetchOwnZoneObject()), ","))
            if (entry.starts_with(start)) ids.insert(entry.substr(start.size()));
    return joinStrings(ids, ",");
}

std::string ZoneHierarchy::getZoneInformation(bool withType) const {
    std::string text = "======== Zone Information ========\n";
    for (const ExtSchemaPtr& schema : m_schemas | std::views::reverse) {
        if (schema->getSchemaName() == AUTO_SCHEMA) {
            text += "Auto zone\n";
            continue;
        }
        const ADObject zone = schema->fetchOwnZoneObject();
        if (zone.isNull()) continue;
        text += zone.dn();
        if (withType) text += " (Type: " + getZoneTypeName(schema->getExtType(zone)) + ")";
        text += '\n';
    }
    return text;
}

bool ZoneHierarchy::isHierarchicalZone(const ADObject& zone) const {
    return !zone.isNull() && isHierarchicalType(getSchema(JOINED_ZONE_LEVEL)->getExtType(zone));
}

bool ZoneHierarchy::isZoneHierarchical(const ADBindPtr& binding) const {
    return isHierarchicalZone(getSchema(JOINED_ZONE_LEVEL)->getZoneObject(binding, defaultOps));
}

std::string ZoneHierarchy::getParentZoneDN() const {
    ExtSchema& schema = *getSchema(JOINED_ZONE_LEVEL);
    const ADObject joined = schema.fetchOwnZoneObject();
    if (joined.isNull()) return {};
    const ADObject parent = schema.getParentZoneObject(dcBinding(), joined, defaultOps);
    return parent.isNull() ? std::string() : parent.dn();
}

bool ZoneHierarchy::followsClassicRules() const {
    return (isLoaded() ? kind() : lastKnownZoneKind()) == ZoneKind::classic;
}

bool ZoneHierarchy::isMfaEnabled() const {
    return followsClassicRules() ? Props().getBool(PN::QUORAD_LEGACYZONE_MFA_ENABLED, false)
                                 : Props().getBool(PN::QUORAD_MFA_ENABLED_OVERRIDE, true);
}

std::string ZoneHierarchy::getMfaCloudUrl() const {
    if (followsClassicRules()) return Props().getProperty(PN::QUORAD_LEGACYZONE_MFA_CLOUDURL);
    return m_contents.zone.isNull() ? std::string() : zone().getString(PN::ZORV_ZONECLOUDURL);
}

std::string ZoneHierarchy::getMfaTenantId() const {
    if (followsClassicRules()) return Props().getProperty(PN::QUORAD_LEGACYZONE_MFA_TENANTID);
    return m_contents.zone.isNull() ? std::string() : zone().getString(PN::ZORV_ZONETENANTID);
}

void mergeInheritableZoneAttrs(const ADObject& parent, const ADObject& zone) {
    if (parent.isNull() || zone.isNull()) return;
    for (const char* name : {PN::ZORV_ZONECLOUDURL, PN::ZORV_ZONETENANTID}) {
        const bool present = zone.hasValue(name) || parent.copyAttribute(zone, name);
        LOG(logger, DEBUG,
            "mergeInheritedZoneStringProperty: it's now processing attribute '%s'. Result = %d",
            name, present);
    }
}

}  // namespace zorv
