// Walks from the agent's own forest along its trusts, and collects the domains that they lead to.
#pragma once

#include <vector>

#include "base/domains/domain_list.h"

namespace zorv {

struct DiscoveredDomains {
    std::vector<DomainInfo> entries;
    OutboundTrusts outbound = OutboundTrusts::none;
    // The number of searches and DNS look-ups that failed.
    int failures = 0;
};

// Each domain and forest is asked once. Entries of `current` about which nobody could be asked are
// part of the result. Throws TryAgainException when the agent loses its own domain or shuts down,
// and what the search of its own forest throws.
DiscoveredDomains discoverDomains(const DomainList& current);

}  // namespace zorv
