// Questions about a domain that need no directory. Names are DNS names in any case.
#pragma once

#include <optional>
#include <string_view>

#include "base/foundation/exception.h"

namespace zorv {

// What to do about a domain or a UPN suffix that the configuration excludes: treat it like any
// other, or throw BaseException NAME_BLOCKED.
enum class Blocking { ignore, refuse };

// Whether `error` is the BaseException NAME_BLOCKED that `Blocking::refuse` causes.
bool isBlockedName(const ZORVException& error);

// Whether the joined domain trusts the domain but is not trusted by it. `otherwise` is the answer
// for a domain that is not in the domain list.
bool isOutBoundTrust(std::string_view domain, bool otherwise);

enum class Foreign { no = 0, yes = 1, unknown = 2 };
// Whether the domain lies outside the local forest.
Foreign isForeignDomain(std::string_view domain);
// Whether the domain is of another forest, for questions of what may be believed. Those of other
// forests can be missing from the domain list. A domain that isn't listed counts as ours only when
// its name lies below the forest's: a new one, whose users would lose their groups. With
// `quorad.ldap.trust.enabled: false`, not even then, since other forests are never listed.
bool isOutsideOurForest(std::string_view domain);

// Whether the domain is the joined one, is in the domain list or has KDCs in DNS. Until the agent
// has started, every name counts as known.
bool isKnownDomain(std::string_view domain, Blocking blocking = Blocking::ignore);

// Whether DNS or the configuration names KDCs for the domain; false for a blocked domain. Returns
// nothing when DNS can't be asked.
std::optional<bool> lookUpDomainInDNS(std::string_view domain);
// Like `lookUpDomainInDNS`, but false when DNS can't be asked.
bool isDNSKnownDomain(std::string_view domain);

// Whether the domain is a trusted Kerberos realm without a directory. False until the agent has
// started.
bool hasPlaceholderSid(std::string_view domain);

}  // namespace zorv
