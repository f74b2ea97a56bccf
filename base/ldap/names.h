// Distinguished names and filters as LDAP requests need them. What only reads or writes names is in
// base/foundation/dn.h.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// "CN=John" of "CN=John,DC=example". Throws BaseException when the DN has none.
std::string firstRDN(std::string_view dn);
// "DC=example" of "CN=John,DC=example". Throws BaseException when there is no parent.
std::string parentDN(std::string_view dn);

// The plain DN, and the "<GUID=...>", of an extended DN. Both return any other name unchanged, and
// throw BaseException when an extended DN lacks that part.
std::string dnOfExtendedDN(std::string_view text);
std::string guidPartOfExtendedDN(std::string_view text);

// `value` as it stands in a DN: names from outside go through DN::escapeDNString first.
std::string makeChildDN(std::string_view parent, std::string_view value, std::string_view type);
// An object with that DN below another one. Nothing is read from the directory.
ADObject childDN(const ADObject& parent, std::string_view value, std::string_view type);

// Finds the objects of a kind ("user", "Group", "Person", "Computer" ...) with this value.
std::string makeSearchByNameFilter(std::string_view kind, std::string_view attribute,
                                   std::string_view value);

// What stands behind "name=" in a filter or a DN; empty when the name isn't there. Throws
// LDAPException when the value is empty or has no end.
std::string extractAttrValue(std::string_view name, std::string_view text);

}  // namespace zorv
