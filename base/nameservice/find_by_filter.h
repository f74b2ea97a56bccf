// Answers the LDAP filters with which clients of the name service ask for entries of a NIS map.
#pragma once

#include <string>
#include <string_view>

#include "base/cache/categories.h"
#include "base/object/object.h"

namespace zorv {

// Returns the entries of a NIS map, or the shadow entries, that match `filter`. The filter tests
// zone attributes, as in "(&(objectClass=ipService)(_servicePort=22))". "*" is a wildcard only in a
// netgroup triple. `base` may name an automount map. Throws LDAPException when the filter tests no
// key of the map, and passes on the exceptions of the look-ups.
ADObjectList findByFilter(DSObjectType type, const std::string& base, const std::string& filter);

// Returns the text between "attribute=" and the next unescaped ")"; a triple therefore lacks its
// closing parenthesis. Returns an empty string when the filter does not test `attribute`. Throws
// LDAPException when the value is empty or not terminated.
std::string getTriplesFilterValue(std::string_view attribute, std::string_view filter);

// Returns the map name in a search base that begins with "ou=NAME," or "cn=NAME,", or an empty
// string for any other base.
std::string automountMapOfBase(std::string_view base);

}  // namespace zorv
