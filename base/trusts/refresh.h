// Keeping the agent's domain list up to date. When that happens is the daemon's choice.
#pragma once

namespace zorv {

// Builds the domain list from the directory, saves it as the trusts cache and installs it, together
// with the NetBIOS names and the UPN suffixes of the domains. An agent that has no list yet takes
// the trusts cache instead, also when it is not connected. One refresh runs at a time.
//
// Returns false when the list came from the cache, or when it was installed although some searches
// failed. Throws TryAgainException when the agent is not connected or shuts down, or when searches
// failed and no new domain was found; the list is then as it was.
bool updateDomainInfoMap();

}  // namespace zorv
