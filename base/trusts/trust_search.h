// Asking other domains and forests about their domains and trusts.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/binding/ad_binding.h"

namespace zorv {

// Finds domain objects and trusted-domain objects (TDOs).
inline constexpr char TRUST_SEARCH_FILTER[] =
    "(|(objectCategory=trustedDomain)(objectCategory=DomainDNS))";
// What is read of them.
const AttributeList& trustAttrList();

// A binding of its own with the agent's tickets, whose searches end after
// `quorad.ldap.trust.timeout`. It is not connected yet.
std::shared_ptr<ADBinding> bindForTrustSearch(const ADTarget& target);

struct FoundTrusts {
    ADObjectList objects;
    // False when no global catalog could be reached, so that the objects of one domain are all.
    bool isWholeForest;
};

// Searches the forest of `domain`. Nothing when the search failed; the log says why.
std::optional<FoundTrusts> getDomainTrusts(const std::string& domain, const std::string& site,
                                           const std::string& filter,
                                           const AttributeList& attributes);

}  // namespace zorv
