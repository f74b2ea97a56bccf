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
    // The displayName of the map's entries.
    std::string_view marker;
    // The name of the map's container below "CN=NisMaps". It is empty for automount, where each map
    // has a container of its own name.
    std::string_view container;
    // The zone attribute that holds an entry's key.
    std::string_view keyAttribute;
    // NAME in the configuration keys "quorad.cache.expires.NAME" and "quorad.cache.refresh.NAME".
    std::string_view name;
    // NAME in the configuration key "quorad.custom.attributes.NAME"; empty when the map has no such
    // key.
    std::string_view customName;
    // Whether the map's keys and values are case-sensitive.
    Case match;
    // The parser that fills an entry's zone attributes; null when the entries need no parsing.
    void (*parse)(const ADObject& entry);
};

std::span<const NisMap> allNisMaps();

// These return the table row of a NIS map, or null when the category or type is not a NIS map.
const NisMap* findNisMap(std::string_view category);
const NisMap* findNisMap(ExtType type);
const SchemaAttrMap& attributeMapOf(const NisMap& map);
// Returns whether "*" is a wildcard in the values that are looked up in the map.
bool allowsWildcards(std::string_view category);

// Removes the first of `tokens`, which must repeat the entry's key `name`. If it does not, the
// entry is marked with "_nssEntryInvalid" and a warning is logged, in which `kind` names the map.
void takeOutKeyFromValue(const ADObject& entry, std::string_view name,
                         std::vector<std::string>& tokens, const char* kind);

}  // namespace zorv
