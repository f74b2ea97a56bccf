// Makes the schema of a zone from the name of its format.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/zones/ext_schema.h"

namespace zorv {

// The formats of zones. A colon and the zone's version may follow these names.
inline constexpr char RETIRED_SCHEMA[] = "Dynamic_Schema_1_0";
inline constexpr char STANDARD_SCHEMA[] = "Dynamic_Schema_2_0";
inline constexpr char RFC_2307_SCHEMA[] = "VXQ_RFC_2307";
inline constexpr char SFU_SCHEMA[] = "SFU_3_0";
inline constexpr char SFU_V1_SCHEMA[] = "SFU_3_0V1";
// For hosts without a zone. These have no version.
inline constexpr char NULL_SCHEMA[] = "NULL";
inline constexpr char AUTO_SCHEMA[] = "NULL_AUTO";
inline constexpr char GENERIC_SCHEMA[] = "VXQ_GENERIC";

// The version is 0 when the schema's name carries none.
using SchemaMaker = std::function<ExtSchemaPtr(int version, const std::string& zoneDN, int level)>;

// Takes the place of the maker that the name had before.
void registerSchema(std::string_view name, SchemaMaker maker);

// `spec` is a name or "name:version". Returns null for RETIRED_SCHEMA, whose zones hold nothing
// that is still read. Throws BadDataException for a name that is not registered.
ExtSchemaPtr createSchema(std::string_view spec, const std::string& zoneDN, int level);

}  // namespace zorv
