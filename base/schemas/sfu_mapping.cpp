#include "base/schemas/sfu_mapping.h"

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

static LogCategory logger("base.schema.sfu");

namespace {

struct Field {
    SchemaAttrMap SfuMapping::*map;
    const char* attribute;
    const char* rfc2307Name;
    const char* sfu30Name;
    // The zone attribute that gives the field another name. Its item is named the same, without
    // the leading underscore.
    const char* mappedBy;
    const char* description;

    const char* nameIn(SfuFamily family) const {
        return family == SfuFamily::rfc2307 ? rfc2307Name : sfu30Name;
    }
};

constexpr auto USER = &SfuMapping::users;
constexpr auto GROUP = &SfuMapping::groups;

constexpr Field FIELDS[] = {
    {USER, PN::ZORV_UNIXNAME, PN::AD_UID, PN::AD_MSSFU30NAME, PN::ZORV_MAPUSERNAME, "user's name"},
    {USER, PN::ZORV_UID, PN::AD_UIDNUMBER, PN::AD_MSSFU30UIDNUMBER, PN::ZORV_MAPUSERID,
     "user's uid"},
    {USER, PN::ZORV_GID, PN::AD_GIDNUMBER, PN::AD_MSSFU30GIDNUMBER, PN::ZORV_MAPUSERGID,
     "user's gid"},
    {USER, PN::ZORV_LOGINSHELL, PN::AD_LOGINSHELL, PN::AD_MSSFU30LOGINSHELL, PN::ZORV_MAPLOGINSHELL,
     "user's shell"},
    {USER, PN::ZORV_GECOS, PN::AD_GECOS, PN::AD_MSSFU30GECOS, PN::ZORV_MAPGECOS, "user's gecos"},
    {USER, PN::ZORV_HOMEDIRECTORY, PN::AD_UNIXHOMEDIRECTORY, PN::AD_MSSFU30HOMEDIRECTORY,
     PN::ZORV_MAPHOMEDIRECTORY, "user's home directory"},
    {GROUP, PN::ZORV_UNIXNAME, PN::AD_CN, PN::AD_MSSFU30NAME, PN::ZORV_MAPGROUPNAME,
     "group's name"},
    {GROUP, PN::ZORV_GID, PN::AD_GIDNUMBER, PN::AD_MSSFU30GIDNUMBER, PN::ZORV_MAPGROUPID,
     "group's gid"},
};

template <class NameOf>
SfuMapping makeMapping(const NameOf& nameOf) {
    SfuMapping mapping;
    for (const Field& field : FIELDS) (mapping.*field.map)[field.attribute] = {nameOf(field)};
    return mapping;
}

SfuMapping defaultMapping(SfuFamily family) {
    return makeMapping([&](const Field& field) { return field.nameIn(family); });
}

// Every object has a cn, so the names of the groups' fields tell nothing.
bool hasValuesOf(SfuFamily family, const ADObject& object) {
    return std::ranges::any_of(FIELDS, [&](const Field& field) {
        return field.map == USER && object.hasValue(field.nameIn(family));
    });
}

SfuMapping alternateMapping(const ADObject& zone) {
    return makeMapping([&](const Field& field) {
        const std::string name = zone.getString(field.mappedBy);
        LOG(logger, INFO, "Mapping Unix %s to AD attribute %s", field.description, name.c_str());
        return name;
    });
}

}  // namespace

SfuFamily detectR2(const ADObject& object, SfuFamily otherwise) {
    if (Props().getBool(PN::QUORAD_SFU_SCHEMA_FORCE_MSSFU30, false)) return SfuFamily::sfu30;
    for (const SfuFamily family : {SfuFamily::rfc2307, SfuFamily::sfu30})
        if (hasValuesOf(family, object)) return family;
    return otherwise;
}

const SfuMapping& SfuMapping::of(SfuFamily family) {
    static const auto& rfc2307 = *new SfuMapping(defaultMapping(SfuFamily::rfc2307));
    static const auto& sfu30 = *new SfuMapping(defaultMapping(SfuFamily::sfu30));
    return family == SfuFamily::rfc2307 ? rfc2307 : sfu30;
}

SfuSettings SfuSettings::of(const ADObject& zone) {
    SfuSettings settings{.nisDomain = zone[PN::ZORV_ZONE_NISDOMAIN]};
    const auto isMapped = [&](const Field& field) { return zone.hasValue(field.mappedBy); };
    const bool mapsNisDomain = zone.hasValue(PN::ZORV_MAPNISDOMAIN);
    if (!mapsNisDomain && std::ranges::none_of(FIELDS, isMapped)) return settings;
    if (!std::ranges::all_of(FIELDS, isMapped))
        throw ZoneBadMapException(
            VS("Alternate attribute mapping failure.  You need to map all %zu attributes",
               std::size(FIELDS)),
            0);

    settings.alternate = alternateMapping(zone);
    if (mapsNisDomain) {
        settings.nisDomainAttribute = zone.getString(PN::ZORV_MAPNISDOMAIN);
        LOG(logger, INFO, "Mapping NIS Domain to AD attribute %s",
            settings.nisDomainAttribute.c_str());
    }
    return settings;
}

std::string SfuSettings::nisDomainTest() const {
    return "(" + nisDomainAttribute + "=" + DN::escapeLDAPString(nisDomain) + ")";
}

SchemaAttrMap sfuZoneAttributeMap() {
    SchemaAttrMap map = {
        {PN::ZORV_MAPNISDOMAIN, {.name = "MapNisDomain", .keywordItem = true}},
        {PN::ZORV_ZONEBASE, {.name = "searchBase", .keywordItem = true, .multiValued = true}},
        {PN::ZORV_ALTERNATEDOMAINS,
         {.name = "alternateDomain", .keywordItem = true, .multiValued = true}},
    };
    for (const Field& field : FIELDS)
        map[field.mappedBy] = {.name = std::string(field.mappedBy).substr(1), .keywordItem = true};
    return map;
}

}  // namespace zorv
