// For tests: zone data as the directory would deliver it, and schemas that need no directory.
#pragma once

#include <string>

#include "base/schemas/nis_maps.h"
#include "base/schemas/rfc2307_schema.h"
#include "base/zones/schema_registry.h"

namespace zorv {

inline constexpr char TEST_ZONE_DN[] = "CN=zone,DC=corp,DC=test";

inline VXQSchema standardSchema(int version) {
    return VXQSchema(version, STANDARD_SCHEMA, TEST_ZONE_DN, JOINED_ZONE_LEVEL);
}

inline ADObject objectOf(const std::string& category) {
    const ADObject object("CN=someone,DC=corp,DC=test");
    object.setGuid(Guid::generate());
    object["_objectCategory"] = category;
    return object;
}

inline ADObject extensionWith(const std::string& marker, const ADAttribute::Values& items) {
    const ADObject extension = objectOf(AD_EXTENSION_CATEGORY);
    extension["cn"] = "someone";
    extension["displayName"] = marker;
    extension["keywords"] = items;
    return extension;
}

inline ADObject parsedNisEntry(std::string_view category, std::string_view key,
                               std::string_view text) {
    const ADObject entry = objectOf(std::string(category));
    entry["description"] = key;
    entry["adminDescription"] = text;
    const ScopedExtensionsFilter filter(entry, findNisMap(category)->type);
    // A schema fills several hundred map rows when it is made, which takes longer than parsing.
    static auto& schema = *new VXQSchema(standardSchema(6));
    schema.loadAttributes(entry, entry);
    return entry;
}

inline ADObject zoneWith(const ADAttribute::Values& items) {
    const ADObject zone = objectOf(ZORV_ZONE_CATEGORY);
    zone["displayName"] = "$ZorvZoneVersion6";
    zone["description"] = items;
    return zone;
}

}  // namespace zorv
