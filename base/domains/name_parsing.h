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
// The first of them, with which the agent writes such names.
std::string getNtlmSeparator();

// Whether the configuration excludes the UPN suffix.
bool isUpnBlocked(std::string_view suffix);
// Whether the configuration excludes the NetBIOS name. That of the joined domain never is.
bool isNtlmBlocked(std::string_view ntlmDomain);
// Whether `pam.ntlm.auth.domains` lists the domain, which must be given in upper case.
bool inNtlmAuthList(std::string_view domain);

// Splits "account@suffix" at the last "@" that a known domain or an alternate UPN suffix follows.
// Nothing when there is no such "@".
std::optional<SplitName> splitUpn(std::string_view fullName, Blocking blocking);

struct DomainNames {
    // For an unknown domain, the name as it was given.
    std::string ntlm{};
    // Empty for an unknown domain.
    std::string dns{};
};
// Both names of a domain, from either of them. The empty name stands for the joined domain.
DomainNames parseDomain(std::string_view domain, Blocking blocking);

struct QualifiedName {
    std::string name{};
    DomainNames domain{};
};
// Splits "DOMAIN\account" at the first separator that follows a known domain. Nothing when there is
// no such separator.
std::optional<QualifiedName> parseQualifiedName(std::string_view fullName, Blocking blocking);

// Splits a name of either form above. The domain is a DNS name or an alternate UPN suffix, and is
// empty when the name has none. A DN stays whole and gives its domain; throws BadDataException when
// it is malformed.
SplitName parseName(std::string_view fullName);

struct CrackedName {
    std::string name{};
    // The joined domain when the name has none.
    std::string domain{};
    // Whether the name named a real domain, which an alternate UPN suffix is not.
    bool specified = false;
};
// Like `parseName`, but what that refuses is read as a service principal name if it is one.
CrackedName crackName(std::string_view fullName);

// The name under which an NTLM logon is looked up: a bare account name gets the NetBIOS name of
// `domain` (the joined domain when empty) in front, others stay. Throws for a blocked name.
std::string resolveNtlmName(std::string_view name, std::string_view domain);

}  // namespace zorv
