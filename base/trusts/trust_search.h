// Searches other domains and forests for their domains and trusts.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/binding/ad_binding.h"

namespace zorv {

// The filter for domain objects and trusted-domain objects (TDOs).
inline constexpr char TRUST_SEARCH_FILTER[] =
    "(|(objectCategory=trustedDomain)(objectCategory=DomainDNS))";
// The attributes that are read of these objects.
const AttributeList& trustAttrList();

// Returns a new, unconnected binding that uses the agent's tickets. Its searches time out after
// `quorad.ldap.trust.timeout`.
std::shared_ptr<ADBinding> bindForTrustSearch(const ADTarget& target);

struct FoundTrusts {
    ADObjectList objects;
    // False when no global catalog could be reached, so that `objects` come from one domain only.
    bool isWholeForest;
};

// Searches the forest of `domain` through a global catalog, or only `domain` when none can be
// reached. Logs the reason and returns nothing when the search fails.
std::optional<FoundTrusts> getDomainTrusts(const std::string& domain, const std::string& site,
                                           const std::string& filter,
                                           const AttributeList& attributes);

}  // namespace zorv
