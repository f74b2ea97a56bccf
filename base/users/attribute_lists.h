// The attributes that are fetched for users, computers and groups. The lists follow the zone's
// schemas and the configuration as they were at the last `resetAttributeLists`.
#pragma once

#include <string>
#include <string_view>

#include "base/cache/attribute_lists.h"

namespace zorv {

AttrList getUserAttributes();
// The attributes of users, and those of `getComputerOnlyAttrs`.
AttrList getComputerAttributes();
AttributeList getComputerOnlyAttrs();
AttrList getGroupAttributes();
// For searches that may find users, computers and groups at once.
AttrList getUserAndGroupAttributes();

// `name` as the list of user attributes spells it; `name` itself when the list doesn't have it.
std::string getCustomUserAttributeName(std::string_view name);

// The directory attribute that fills an empty GECOS field: the setting `nss.gecos.attribute`.
std::string gecosAttribute();

// Tells the cache how the four lists are built.
void registerUserAttributeLists();

}  // namespace zorv
