// The refresh of the agent's domain list. The daemon decides when it runs.
#pragma once

namespace zorv {

// Builds the domain list from the directory, saves it as the trusts cache and installs it, together
// with the NetBIOS names and the UPN suffixes of the domains. An agent that has no list yet loads
// the trusts cache instead, even in disconnected mode. Only one refresh runs at a time.
//
// Returns false when the list came from the trusts cache, or was installed although some searches
// failed. Throws TryAgainException, and leaves the list unchanged, when the agent is not connected
// or is shutting down, or when searches failed and the others have found nothing new.
bool updateDomainInfoMap();

}  // namespace zorv
