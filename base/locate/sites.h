// The sites of this host: each forest may know it by others.
#pragma once

#include <string>
#include <string_view>

#include "safe/deadline.h"

namespace zorv {

// The site whose controllers come first, which the configuration can set. Searches the domain to be
// up to date; empty when no site is known.
std::string getPreferredSite(std::string_view domain, Deadline deadline = Deadline::never());

// These two tell what is known.

// The site to which this host's network belongs.
std::string getSiteOfDomain(std::string_view domain);
// Empty when the configuration doesn't want it. `isJoinedDomain` falls back to the settings.
std::string getNextClosestSite(std::string_view domain, bool isJoinedDomain);

}  // namespace zorv
