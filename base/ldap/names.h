// Distinguished names and filters as LDAP requests need them. base/foundation/dn.h has the
// functions that parse, escape and convert DNs.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// The first RDN: "CN=John" for "CN=John,DC=example". Throws BaseException when the DN has none.
std::string firstRDN(std::string_view dn);
// The parent: "DC=example" for "CN=John,DC=example". Throws BaseException when the DN has none.
std::string parentDN(std::string_view dn);

// The plain DN, and the "<GUID=...>", of an extended DN. Both return any other name unchanged, and
// throw BaseException when an extended DN lacks that part.
std::string dnOfExtendedDN(std::string_view text);
std::string guidPartOfExtendedDN(std::string_view text);

// The DN "type=value,parent". `value` is not escaped here, so pass untrusted input through
// DN::escapeDNString first.
std::string makeChildDN(std::string_view parent, std::string_view value, std::string_view type);
// A new object with the DN of such a child of `parent`. Nothing is read from the directory.
ADObject childDN(const ADObject& parent, std::string_view value, std::string_view type);

// A filter for the objects of a `kind` ("user", "Group", "Person", "Computer" ...) whose
// `attribute` has `value`. The value is escaped here, except a SID for "sIDHistory" of other kinds.
std::string makeSearchByNameFilter(std::string_view kind, std::string_view attribute,
                                   std::string_view value);

// The value after "name=" in a filter or a DN; empty when `text` doesn't have the name. Throws
// LDAPException when the value is empty or isn't ended by ")" or ",".
std::string extractAttrValue(std::string_view name, std::string_view text);

}  // namespace zorv
