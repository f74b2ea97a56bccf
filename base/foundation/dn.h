// Conversions between the names of directory objects: distinguished names or DNs
// (CN=John,OU=Sales,DC=example,DC=com), extended DNs, which carry the GUID and the SID in front
// (<GUID=...>;<SID=...>;CN=...), and canonical names (example.com/Sales/John).
#pragma once

#include <string>
#include <string_view>

#include "base/foundation/guid.h"
#include "base/foundation/sid.h"

namespace zorv::DN {

// Turns a DNS domain into its DN: "example.com" into "DC=example,DC=com".
std::string dnFromDomain(std::string_view domain);
// The DNS domain of a DN or a canonical name, in upper case. Throws BadDataException when the name
// contains no domain.
std::string domainFromDN(std::string_view dn);
// The canonical name of a DN. Its domain is in lower case; the other parts keep their case. Throws
// BadDataException when the text is not a DN that ends with "DC=" components.
std::string canonicalFromDN(std::string_view dn);

// Whether the text contains "DC=" in any case, which tells a DN from a canonical or an account
// name.
bool isDN(std::string_view text);
// Whether the DN names an object that the agent has made up and the directory doesn't have: a user
// of a one-way trust, or a user's automatic private group.
bool isFakeObjDN(std::string_view dn);

// Puts the GUID and the SID (unless it is empty) in front of `dn`. A DN that is already extended is
// returned unchanged.
std::string extendedDN(const Guid& guid, const SID& sid, std::string_view dn);
// The plain DN behind the GUID and the SID. A plain DN is returned unchanged.
std::string dnFromExtendedDN(std::string_view text);
// The 32 digits behind "<GUID=" of an extended DN; empty for any other text.
std::string guidFromDN(std::string_view text);

// The value of the first component ("John"), still with its escapes.
std::string cnFromDn(std::string_view dn);
// The DN without its first component. A DN of only one component is its own parent.
std::string parent(std::string_view dn);
// Replaces the first component of `dn` by "CN=" + `newName`, which the caller must have escaped.
// The result is empty when either argument is empty.
std::string renameDN(std::string_view dn, std::string_view newName);

// Escape and unescape a value in a DN, a part of a canonical name, and a value in an LDAP filter.
// The unescape functions also read hexadecimal escapes such as "\2C", and throw BadDataException
// for a backslash that begins no valid escape.
std::string escapeDNString(std::string_view value);
std::string unescapeDNString(std::string_view value);
std::string escapeCanonicalString(std::string_view part);
std::string unescapeCanonicalString(std::string_view part);
std::string escapeLDAPString(std::string_view value);
std::string unescapeLDAPString(std::string_view value);
// Escapes a value for an LDAP filter as `escapeLDAPString` does. In addition, characters that are
// special in a DN and bytes outside printable ASCII become hexadecimal escapes.
std::string escapeLDAPFilter(std::string_view value);

// Whether the character at `position` is escaped: an odd number of backslashes stands right before
// it.
bool isEscaped(std::string_view text, size_t position);

}  // namespace zorv::DN
