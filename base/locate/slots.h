// The upward calls of this folder, which higher layers fill at start-up.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Whether the agent is shutting down. Running searches end early then.
Slot<bool()>& isShuttingDownSlot();

// Whether the domain is a Kerberos realm without a directory.
Slot<bool(const std::string& domain)>& isMitRealmSlot();

// Whether `name` is none of the domains that the agent knows. It may be a UPN suffix with service
// records of its own.
Slot<bool(const std::string& name)>& isUnknownDomainSlot();

// Whether the joined domain trusts `domain`, but not the other way round. This host can't read such
// a domain's directory, and only uses its KDCs.
Slot<bool(const std::string& domain)>& isOutBoundTrustSlot();

// The domain's trustedDomain objects with these attributes. Nothing when the directory could not be
// asked.
Slot<std::optional<ADObjectList>(const std::string& domain,
                                 const std::vector<std::string>& attributes)>&
domainTrustsSlot();

// The host names of the forest's global catalogs from its configuration partition, for domains
// whose DNS lists none. Throws when the directory could not be asked. The default returns none.
Slot<std::vector<std::string>(const std::string& domain, const std::string& site)>&
catalogsFromConfigurationSlot();

}  // namespace zorv
