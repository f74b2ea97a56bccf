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

// Returns the attributes to fetch for a zone object.
const AttributeList& getZoneObjectAttributes();

// Returns whether the object is a zone: a container with a zone's displayName. Computer zones have
// another marker and give false.
bool hasZoneMarker(const ADObject& object);

// Returns whether the directory has returned more than the name of an object, which was read with
// its objectCategory. A controller may name objects whose attributes this host may not read.
bool isReadable(const ADObject& object);

// Fetches this host's computer zone below `zone`. Returns a null object when the host has no
// computer zone, or when the setting "host" is missing.
ADObject fetchComputerZoneObject(const ADBindPtr& binding, const ADObject& zone);

// Returns `schemaName` with the version of `zone`, in the form that `createSchema` takes:
// "Dynamic_Schema_2_0:6". Throws BadDataException when `zone` has no version marker.
std::string makeSchemaSpec(std::string_view schemaName, const ADObject& zone);

}  // namespace zorv
