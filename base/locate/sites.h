// The Active Directory sites of this host. Each forest has sites of its own.
#pragma once

#include <string>
#include <string_view>

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// The site whose controllers are tried first: the configured one, else the host's own. It searches
// for a controller of `domain` first, to be up to date. Empty when no site is known.
std::string getPreferredSite(std::string_view domain, Deadline deadline = Deadline::never());

// The functions below use only what is known already, and ask no controller.

// The site to which this host's subnet belongs.
std::string getSiteOfDomain(std::string_view domain);
// The site closest to this host's; empty when `quorad.next.closest.site.lookup.enabled` is off.
// `useKset`, which is meant for the joined domain, falls back on the stored settings.
std::string getNextClosestSite(std::string_view domain, bool useKset);

struct DomainSites {
    std::string preferred{};
    std::string nextClosest{};
};
// The two sites in which a search looks first. `useKset` is as for `getNextClosestSite`.
DomainSites getDomainSites(std::string_view domain, bool useKset);

// Stores the sites that a controller has named for this host. For the joined domain, root also
// writes them to the settings.
void updateSites(const DCInfo& dc);

}  // namespace zorv
