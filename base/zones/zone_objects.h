// Reading the directory objects that stand for zones.
#pragma once

#include <string>
#include <string_view>

#include "base/zones/ext_schema.h"

namespace zorv {

// The codes of ZoneNotFoundException.
enum ZoneNotFoundCode : int {
    ZoneNotFoundExceptionNoSuchZone = 0,
    ZoneNotFoundExceptionMultipleZones = 2,
    ZoneNotFoundExceptionSearchZoneInWrongDomain = 4,
};

// What zones are fetched with.
const AttributeList& getZoneObjectAttributes();

// Whether the object is a zone, and not the zone of one computer.
bool hasZoneMarker(const ADObject& object);

// The zone of this host alone below `zone`. No object when there is none, or no "host" setting.
ADObject fetchComputerZoneObject(const ADBindPtr& binding, const ADObject& zone);

// The schema's name with the zone's version, as `createSchema` takes it: "Dynamic_Schema_2_0:6".
// Throws BadDataException when `zone` has no version marker.
std::string makeSchemaSpec(std::string_view schemaName, const ADObject& zone);

}  // namespace zorv
