// Walks from the agent's own forest along its trusts, and collects the domains that they lead to.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "base/domains/domain_list.h"

namespace zorv {

struct DiscoveredDomains {
    std::vector<DomainInfo> entries;
    OutboundTrusts outbound = OutboundTrusts::none;
    // The domains of the former list whose trust no longer exists, as the directory that held its
    // object has answered.
    std::set<std::string> gone{};
    // The number of searches and DNS look-ups that failed.
    int failures = 0;
};

// Discovers the domains, asking each domain and forest once. An entry of `current` is kept when a
// failure made it impossible to check. Throws TryAgainException when the joined domain's binding
// goes into disconnected mode or the agent shuts down, and passes on a failure of the search in the
// agent's own forest.
DiscoveredDomains discoverDomains(const DomainList& current);

}  // namespace zorv
