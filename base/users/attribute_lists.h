// The attributes that are fetched for users, computers and groups. Each list is built on first use
// from the zones' schemas and the configuration, and is kept until `resetAttributeLists`.
#pragma once

#include <string>
#include <string_view>

#include "base/cache/attribute_lists.h"

namespace zorv {

AttrList getUserAttributes();
// Returns the user attributes followed by `getComputerOnlyAttrs`.
AttrList getComputerAttributes();
AttributeList getComputerOnlyAttrs();
AttrList getGroupAttributes();
// Returns the union of the lists, for searches that may find users, computers and groups at once.
AttrList getUserAndGroupAttributes();

// Returns `name` in the case that the user attribute list uses, or unchanged when it is not listed.
std::string getCustomUserAttributeName(std::string_view name);

// Returns the setting `nss.gecos.attribute`: the attribute that fills an empty GECOS field.
std::string gecosAttribute();

// Registers the builders of the four lists with the object cache.
void registerUserAttributeLists();

}  // namespace zorv
