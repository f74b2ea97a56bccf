// The sites of this host: each forest may know it by others.
#pragma once

#include <string>
#include <string_view>

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// The site whose controllers come first; the configuration can set it. Searches the domain to be up
// to date. Empty when no site is known.
std::string getPreferredSite(std::string_view domain, Deadline deadline = Deadline::never());

// The others tell what is known.

// The site to which this host's network belongs.
std::string getSiteOfDomain(std::string_view domain);
// Empty when the configuration doesn't want it to be used. With `useKset`, which is for the joined
// domain, the settings tell what the controllers haven't yet.
std::string getNextClosestSite(std::string_view domain, bool useKset);

struct DomainSites {
    std::string preferred{};
    std::string nextClosest{};
};
DomainSites getDomainSites(std::string_view domain, bool useKset);

// Takes over what a controller says about this host's sites.
void updateSites(const DCInfo& dc);

}  // namespace zorv
