// The NIS maps of a zone. Each entry of a map is a directory object of its own, with its key in
// `description` and its text in `adminDescription`.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/schemas/attribute_maps.h"
#include "base/zones/ext_type.h"

namespace zorv {

struct NisMap {
    std::string_view category;
    ExtType type;
    // The displayName of its entries.
    std::string_view marker;
    // Its container below "CN=NisMaps"; empty for automount maps, which have names of their own.
    std::string_view container;
    // The zone attribute that holds an entry's key.
    std::string_view keyAttribute;
    // The last word of its keys "quorad.cache.expires.NAME" and "quorad.cache.refresh.NAME".
    std::string_view name;
    // The last word of its key "quorad.custom.attributes.NAME"; empty when it has none.
    std::string_view customName;
    // How its keys and values are compared.
    Case match;
    // Fills the zone attributes of an entry; null when its text has no fields.
    void (*parse)(const ADObject& entry);
};

std::span<const NisMap> allNisMaps();

// Null for a category or type that is no NIS map.
const NisMap* findNisMap(std::string_view category);
const NisMap* findNisMap(ExtType type);
const SchemaAttrMap& attributeMapOf(const NisMap& map);
// Whether "*" is a wildcard in the values that are sought in the map.
bool allowsWildcards(std::string_view category);

// The text of an entry repeats its name as the first of `tokens`: this removes it. When it is not
// there, the entry is marked with "_nssEntryInvalid" and a warning names it as one of `kind`.
void takeOutKeyFromValue(const ADObject& entry, std::string_view name,
                         std::vector<std::string>& tokens, const char* kind);

}  // namespace zorv
