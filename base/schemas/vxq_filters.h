// Building blocks of the LDAP filters that find extension objects. Names and DNs are escaped.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// Returns the displayName of a category's extension objects, with "*" in place of the version.
// Throws BadDataException for a category without extension objects.
std::string getZoneDisplayNamePrefix(std::string_view category);
// Returns the filter that matches all extension objects of `category`.
std::string markerTest(std::string_view category);
// Returns the filter `test`, restricted to the extension objects of `category`.
std::string withMarkerTest(std::string_view test, std::string_view category);

// Returns the name of the category's id item, "uid" or "gid". Throws BadDataException for a
// category without ids.
const char* getExtensionIdName(std::string_view category);
// Returns the filter made of `start` (such as "uidNumber=") and `id`. For an id of 2^31 or more it
// also matches the signed form.
std::string idTest(std::string_view start, uint32_t id);

// Returns the filter for the extension objects whose "parentLink" item is `sid`.
std::string makeParentLinkFilter(const SID& sid);
// Returns that filter for the SID of `target` and for each SID in its sIDHistory.
std::string makeParentLinkFilter(const ADObject& target);
// Returns the filter for the extension objects whose managedBy is `dn` or that match
// `parentLinkFilter`.
std::string makeManagedByFilter(std::string_view dn, std::string_view parentLinkFilter);

}  // namespace zorv
