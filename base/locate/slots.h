// What this folder asks of higher layers.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Whether the agent is ending, so that searches shall end too.
Slot<bool()>& isShuttingDownSlot();

// Whether the domain is a Kerberos realm without a directory.
Slot<bool(const std::string& domain)>& isMitRealmSlot();

// Whether the joined domain trusts this one, but not the other way round: of such a domain only the
// tickets matter.
Slot<bool(const std::string& domain)>& isOutBoundTrustSlot();

// The domain's trustedDomain objects with these attributes. Nothing when nobody could be asked.
Slot<std::optional<ADObjectList>(const std::string& domain,
                                 const std::vector<std::string>& attributes)>&
domainTrustsSlot();

// The host names of the forest's global catalogs as its configuration lists them, for domains whose
// DNS doesn't. Throws when nobody could be asked. By default what DNS says is final.
Slot<std::vector<std::string>(const std::string& domain, const std::string& site)>&
catalogsFromConfigurationSlot();

}  // namespace zorv
