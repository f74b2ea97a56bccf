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
// The formats for hosts without a zone. Their names take no version.
inline constexpr char NULL_SCHEMA[] = "NULL";
inline constexpr char AUTO_SCHEMA[] = "NULL_AUTO";
inline constexpr char GENERIC_SCHEMA[] = "VXQ_GENERIC";

// Creates the schema of one zone. `version` is 0 when the schema's name carries no version.
using SchemaMaker = std::function<ExtSchemaPtr(int version, const std::string& zoneDN, int level)>;

// Registers `maker` for the format `name`, replacing any earlier maker of that name.
void registerSchema(std::string_view name, SchemaMaker maker);

// Creates the schema for `spec`, which is "name" or "name:version". Returns null for
// RETIRED_SCHEMA, whose zones are no longer read. Throws BadDataException for a name that is not
// registered.
ExtSchemaPtr createSchema(std::string_view spec, const std::string& zoneDN, int level);

}  // namespace zorv
