// Answers the LDAP filters with which clients of the name service ask for entries of a NIS map.
#pragma once

#include <string>
#include <string_view>

#include "base/cache/categories.h"
#include "base/object/object.h"

namespace zorv {

// The entries of a NIS map, or the shadow entries, that the filter asks for by their zone
// attributes, as in "(&(objectClass=ipService)(_servicePort=22))". Only in a netgroup's triple is
// "*" a wildcard. `base` may name an automount map. Throws LDAPException for a filter that names no
// key of the map, and what the look-ups throw.
ADObjectList findByFilter(DSObjectType type, const std::string& base, const std::string& filter);

// The text behind "attribute=" up to the next ")" that is not escaped, so that a triple comes
// without its own. Empty when the filter doesn't test the attribute. Throws LDAPException when the
// value is empty or has no end.
std::string getTriplesFilterValue(std::string_view attribute, std::string_view filter);

// "auto.home" of a search base that begins with "ou=auto.home," or "cn=auto.home,"; else empty.
std::string automountMapOfBase(std::string_view base);

}  // namespace zorv
