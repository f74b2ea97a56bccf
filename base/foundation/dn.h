// Names of directory objects: distinguished names (CN=John,OU=Sales,DC=example,DC=com), extended
// ones that carry GUID and SID in front (<GUID=...>;<SID=...>;CN=...), and canonical names
// (example.com/Sales/John).
#pragma once

#include <string>
#include <string_view>

#include "base/foundation/guid.h"
#include "base/foundation/sid.h"

namespace zorv::DN {

// "example.com" as "DC=example,DC=com".
std::string dnFromDomain(std::string_view domain);
// The domain of a distinguished or canonical name, in upper case. Throws BadDataException when the
// name has none.
std::string domainFromDN(std::string_view dn);
// The domain is in lower case, the other parts are as in the DN. Throws BadDataException when the
// text is no DN in a domain.
std::string canonicalFromDN(std::string_view dn);

// Whether the text has a domain component, which canonical and other names have not.
bool isDN(std::string_view text);
// Whether the object exists only in the agent: a user of a one-way trust, or the private group of
// a user.
bool isFakeObjDN(std::string_view dn);

// A DN that is already extended stays as it is.
std::string extendedDN(const Guid& guid, const SID& sid, std::string_view dn);
std::string dnFromExtendedDN(std::string_view text);
// The 32 digits behind "<GUID=" of an extended DN; empty for any other text.
std::string guidFromDN(std::string_view text);

// The value of the first component ("John"), still with its escapes.
std::string cnFromDn(std::string_view dn);
// The DN without its first component; one that has no other is its own parent.
std::string parent(std::string_view dn);
// The DN that the object has when its common name is `newName`, which is already escaped. Empty
// when either argument is empty.
std::string renameDN(std::string_view dn, std::string_view newName);

// Escapes for a value in a DN, for a part of a canonical name, and for a value in an LDAP filter.
// The reverse functions also read "\2C" and throw BadDataException for any other use of a
// backslash.
std::string escapeDNString(std::string_view value);
std::string unescapeDNString(std::string_view value);
std::string escapeCanonicalString(std::string_view part);
std::string unescapeCanonicalString(std::string_view part);
std::string escapeLDAPString(std::string_view value);
std::string unescapeLDAPString(std::string_view value);
// The same as `escapeLDAPString`, with everything that is special in a DN and all but printable
// ASCII as hexadecimal escapes.
std::string escapeLDAPFilter(std::string_view value);

// Whether an odd number of backslashes stands right before the position.
bool isEscaped(std::string_view text, size_t position);

}  // namespace zorv::DN
