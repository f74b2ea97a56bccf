// Splits the names that users type into account and domain. The directory is never asked; DNS may
// be, about a UPN suffix that the agent doesn't know. With `Blocking::refuse` the functions throw
// BaseException NAME_BLOCKED for a domain or suffix that the configuration excludes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/domains/domain_queries.h"
#include "base/kerberos/slots.h"

namespace zorv {

// The characters that may stand between domain and account in "DOMAIN\account"; never empty.
std::string getNtlmSeparators();
// The first of these separators, which the agent uses when it writes such a name.
std::string getNtlmSeparator();

// Whether the configuration excludes the UPN suffix.
bool isUpnBlocked(std::string_view suffix);
// Whether the configuration excludes the NetBIOS name. The joined domain's name is never excluded.
bool isNtlmBlocked(std::string_view ntlmDomain);
// Whether `pam.ntlm.auth.domains` lists the domain, which must be given in upper case.
bool inNtlmAuthList(std::string_view domain);

// Splits "account@suffix" at the last "@" that is followed by a known domain or an alternate UPN
// suffix. Returns nothing when there is no such "@".
std::optional<SplitName> splitUpn(std::string_view fullName, Blocking blocking);

struct DomainNames {
    // The NetBIOS name; for an unknown domain, the name as it was given.
    std::string ntlm{};
    // The DNS name; empty for an unknown domain.
    std::string dns{};
};
// Returns a domain's NetBIOS name and DNS name, given either of them. An empty name means the
// joined domain.
DomainNames parseDomain(std::string_view domain, Blocking blocking);

struct QualifiedName {
    std::string name{};
    DomainNames domain{};
};
// Splits "DOMAIN\account" at the first separator that follows a known domain. Nothing when there is
// no such separator.
std::optional<QualifiedName> parseQualifiedName(std::string_view fullName, Blocking blocking);

// Splits "account@suffix" or "DOMAIN\account". The resulting domain is a DNS name or an alternate
// UPN suffix, and is empty when the name has none. A DN is returned whole, with the domain of its
// DC= parts; a malformed DN throws BadDataException.
SplitName parseName(std::string_view fullName);

struct CrackedName {
    std::string name{};
    // The name's domain, or the joined domain when the name has none.
    std::string domain{};
    // Whether the name specified a real domain; false for an alternate UPN suffix.
    bool specified = false;
};
// Like `parseName`, but when that throws, tries to read the name as a service principal name.
CrackedName crackName(std::string_view fullName);

// Returns the name by which the user of an NTLM logon is looked up. A bare account name is prefixed
// with the NetBIOS name of `domain`, or of the joined domain when `domain` is empty; any other name
// is returned unchanged. Throws BaseException NAME_BLOCKED for a blocked name.
std::string resolveNtlmName(std::string_view name, std::string_view domain);

}  // namespace zorv
