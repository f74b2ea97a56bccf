// Pieces of the filters that find extension objects. All of these escape their arguments.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// The marker of a category's extension objects with "*" for its version. Throws BadDataException
// for a category that has none.
std::string getZoneDisplayNamePrefix(std::string_view category);
// "(displayName=" that ")".
std::string markerTest(std::string_view category);
// `test`, for extension objects of the category alone.
std::string withMarkerTest(std::string_view test, std::string_view category);

// "uid" or "gid". Throws BadDataException for a category without ids.
const char* getExtensionIdName(std::string_view category);
// Tests that `start` ("uidNumber=") is followed by the id. From 2^31 on that may be stored signed.
std::string idTest(std::string_view start, uint32_t id);

// Tests that an extension object is linked to the SID.
std::string makeParentLinkFilter(const SID& sid);
// The same for the SID of `target` and each one in its sIDHistory.
std::string makeParentLinkFilter(const ADObject& target);
// Tests that an extension object is managed by the DN, or passes `parentLinkFilter`.
std::string makeManagedByFilter(std::string_view dn, std::string_view parentLinkFilter);

}  // namespace zorv
