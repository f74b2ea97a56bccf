#include "base/schemas/rfc2307_schema.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/object/unix_id.h"
#include "base/schemas/vxq_filters.h"
#include "base/schemas/zone_format.h"
#include "base/zones/schema_registry.h"

namespace zorv {

VXQSchemaR2::VXQSchemaR2(int version, std::string zoneDN, int zoneLevel)
    : VXQSchema(version, RFC_2307_SCHEMA, std::move(zoneDN), zoneLevel) {
    const bool isClassic = version < FIRST_HIERARCHICAL_VERSION;
    m_userMarker = isClassic ? "$ZorvUserVersion3" : "$ZorvUserVersion5";
    m_groupMarker = isClassic ? "$ZorvGroupVersion3" : "$ZorvGroupVersion5";
    m_zoneMarkers = {"$ZorvZoneVersion3", "$ZorvZoneVersion5", "$ZorvZoneVersion7"};
    m_extensionAttributes = getExtensionAttributes();

    for (SchemaAttrMap* users : {&m_userAttributes, &m_localUserAttributes}) {
        (*users)[PN::ZORV_UNIXNAME] = {PN::AD_UID};
        (*users)[PN::ZORV_UID] = {PN::AD_UIDNUMBER};
        (*users)[PN::ZORV_GID] = {PN::AD_GIDNUMBER};
        (*users)[PN::ZORV_HOMEDIRECTORY] = {PN::AD_UNIXHOMEDIRECTORY};
        (*users)[PN::ZORV_LOGINSHELL] = {PN::AD_LOGINSHELL};
        (*users)[PN::ZORV_GECOS] = {PN::AD_GECOS};
    }
    m_groupAttributes[PN::ZORV_GID] = m_localGroupAttributes[PN::ZORV_GID] = {PN::AD_GIDNUMBER};
}

const AttributeList& VXQSchemaR2::getExtensionAttributes() {
    static const auto& names = *new AttributeList{PN::AD_KEYWORDS,
                                                  PN::AD_CN,
                                                  PN::AD_OBJECTCATEGORY,
                                                  PN::AD_MANAGEDBY,
                                                  PN::AD_DISPLAYNAME,
                                                  PN::AD_USNCHANGED,
                                                  PN::AD_UID,
                                                  PN::AD_UIDNUMBER,
                                                  PN::AD_GIDNUMBER,
                                                  PN::AD_LOGINSHELL,
                                                  PN::AD_UNIXHOMEDIRECTORY,
                                                  PN::AD_GECOS,
                                                  PN::AD_WHENCREATED};
    return names;
}

void storeSigned(const ADObject& extension, const char* attribute) {
    const auto id = getUnixId(extension, attribute);
    if (!id) return;
    ADAttribute& value = extension[attribute];
    const bool wasDirty = value.isDirty();
    value = static_cast<int32_t>(*id);
    if (!wasDirty) value.setClean();
}

ADObject VXQSchemaR2::makeExtendedObject(const ADObject& target, const ADBindPtr& binding) {
    ADObject extension = VXQSchema::makeExtendedObject(target, binding);
    const ExtType type = getExtType(extension);
    if (type != ExtType::user && type != ExtType::group) return extension;

    ADAttribute& classes = extension[PN::AD_OBJECTCLASS];
    classes += type == ExtType::user ? "posixAccount" : "posixGroup";
    classes.setClean();
    storeSigned(extension, PN::AD_UIDNUMBER);
    storeSigned(extension, PN::AD_GIDNUMBER);
    return extension;
}

std::string VXQSchemaR2::makeExtensionIdFilter(uint32_t id, std::string_view category,
                                               const ADBindPtr&) {
    return withMarkerTest(idTest(getExtensionIdName(category) + std::string("Number="), id),
                          category);
}

std::string VXQSchemaR2::makeExtensionNameFilter(std::string_view name, std::string_view category,
                                                 const ADBindPtr& binding) {
    if (category != AD_USER_CATEGORY)
        return VXQSchema::makeExtensionNameFilter(name, category, binding);
    return withMarkerTest("(uid=" + DN::escapeLDAPString(name) + ")", category);
}

}  // namespace zorv
