#include "base/schemas/vxq_schema.h"

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/zone_format.h"
#include "base/zones/schema_registry.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

struct Named {
    std::string_view text;
    ExtType type;
};

constexpr Named CATEGORIES[] = {
    {AD_USER_CATEGORY, ExtType::user},
    {AD_COMPUTER_CATEGORY, ExtType::computer},
    {AD_GROUP_CATEGORY, ExtType::group},
    {AD_LOCAL_USER_CATEGORY, ExtType::localUser},
    {AD_LOCAL_GROUP_CATEGORY, ExtType::localGroup},
};

constexpr Named MARKER_PREFIXES[] = {
    {marker::USER, ExtType::user},
    {marker::GROUP, ExtType::group},
    {marker::COMPUTER, ExtType::computer},
};

constexpr Named ZONE_MARKERS[] = {
    {marker::COMPUTER_ZONE, ExtType::computerZone},
    {"$ZorvZoneVersion2", ExtType::classic2Zone},
    {"$ZorvZoneVersion3", ExtType::classic3Rfc2307Zone},
    {"$ZorvZoneVersion4", ExtType::classic4Zone},
    {"$ZorvZoneVersion5", ExtType::classic4Rfc2307Zone},
    {"$ZorvZoneVersion6", ExtType::hierarchicalZone},
    {"$ZorvZoneVersion7", ExtType::hierarchicalRfc2307Zone},
    {"$ZorvZoneVersion9", ExtType::hierarchicalSfuZone},
};

ExtType classify(const ADObject& object) {
    const std::string category = object.category();
    for (const Named& known : CATEGORIES)
        if (category == known.text) return known.type;
    if (const NisMap* map = findNisMap(category)) return map->type;

    const std::string displayName = object.getString(PN::AD_DISPLAYNAME);
    for (const Named& known : MARKER_PREFIXES)
        if (displayName.starts_with(known.text)) return known.type;
    for (const Named& known : ZONE_MARKERS)
        if (displayName == known.text) return known.type;
    return ExtType::none;
}

}  // namespace

VXQSchema::VXQSchema(int version, std::string schemaName, std::string zoneDN, int zoneLevel)
    : ExtSchema(std::move(schemaName), std::move(zoneDN), zoneLevel),
      m_userAttributes(userAttributeMap(version)),
      m_groupAttributes(groupAttributeMap(version)),
      m_version2Zone(version == 2) {
    const bool isClassic = version < FIRST_HIERARCHICAL_VERSION;
    m_computerMarker = isClassic ? "$ZorvComputerVersion2" : "$ZorvComputerVersion3";
    m_userMarker = isClassic ? "$ZorvUserVersion2" : "$ZorvUserVersion4";
    m_groupMarker = isClassic ? "$ZorvGroupVersion2" : "$ZorvGroupVersion4";
    m_zoneMarkers = {"$ZorvZoneVersion2", "$ZorvZoneVersion4", "$ZorvZoneVersion6"};
}

VXQSchemaGeneric::VXQSchemaGeneric() : VXQSchema(0, GENERIC_SCHEMA, {}, 0) {
    m_zoneMarkers.push_back("$ZorvZoneVersion*");
}

const AttributeList& VXQSchema::getExtensionAttributes() {
    static const auto& names =
        *new AttributeList{PN::AD_KEYWORDS,    PN::AD_CN,        PN::AD_OBJECTCATEGORY,
                           PN::AD_DISPLAYNAME, PN::AD_MANAGEDBY, PN::AD_USNCHANGED};
    return names;
}

ExtType VXQSchema::getExtType(const ADObject& object) const {
    const ExtType type = classify(object);
    LOG(logger, DEBUG, "get ext type %d for %s", static_cast<int>(type),
        object.getString(PN::ZORV_DN).c_str());
    return type;
}

ExtType VXQSchema::typeToExtend(const ADObject& object) const {
    const ExtType wanted = wantedExtType(object);
    return wanted == ExtType::none ? getExtType(object) : wanted;
}

bool VXQSchema::isVersion2Compatible() const {
    return Props().getBool(PN::QUORAD_VERSION2_COMPATIBLE, m_version2Zone);
}

void VXQSchema::addMapAttributes(std::string_view category, AttributeList& names) const {
    if (findNisMap(category))
        names.insert(names.end(), {PN::AD_DESCRIPTION, PN::AD_ADMINDESCRIPTION});
    if (category == AD_AUTOMOUNT_CATEGORY) names.push_back(PN::AD_WWWHOMEPAGE);
    if (category == AD_CONTAINER_CATEGORY) names.push_back(PN::AD_WBEMPATH);
}

AttributeList VXQSchema::getTypeAttributes(DSObjectType type) {
    return getCategoryAttributes(getCategoryForType(type));
}

AttributeList VXQSchema::getCategoryAttributes(std::string_view category) const {
    return findNisMap(category) ? *getAttributesForCategory(category) : m_extensionAttributes;
}

const SchemaAttrMap& VXQSchema::getExtensionAttrMap(const ADObject& object, ExtType type) const {
    if (!object.isNull() && (wantedExtType(object) != ExtType::none || type == ExtType::none))
        type = typeToExtend(object);
    if (type == ExtType::user) return m_userAttributes;
    if (type == ExtType::group) return m_groupAttributes;
    if (type == ExtType::computer) return m_computerAttributes;
    if (type == ExtType::localUser) return m_localUserAttributes;
    if (type == ExtType::localGroup) return m_localGroupAttributes;
    if (type >= ExtType::anyZone) return m_zoneAttributes;
    if (const NisMap* map = findNisMap(type)) return attributeMapOf(*map);
    throw BadDataException("Bad extension type for extension attribute map: " +
                           (object.isNull() ? std::string() : object.category()));
}

bool VXQSchema::isMultiValuedAttr(std::string_view name, ExtType type) const {
    for (const auto& [attribute, mapping] : getExtensionAttrMap(nullptr, type))
        if (mapping.name == name) return mapping.multiValued;
    return false;
}

std::string VXQSchema::checkExtensionFilter(const ADObject& object, int version) const {
    const ExtType type = typeToExtend(object);
    const auto* known = std::ranges::find(MARKER_PREFIXES, type, &Named::type);
    if (known == std::end(MARKER_PREFIXES))
        throw BadDataException(
            VS("Bad extension filter (0x%x) for dn:%s category:%s", static_cast<unsigned>(type),
               object.getString(PN::ZORV_DN).c_str(), object.category().c_str()));
    if (version != 0) return std::string(known->text) + std::to_string(version);
    return type == ExtType::user    ? m_userMarker
           : type == ExtType::group ? m_groupMarker
                                    : m_computerMarker;
}

}  // namespace zorv
