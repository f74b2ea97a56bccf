// What the agent does when domains have become closed (base/domains/closed_domains.h).
#pragma once

#include <ctime>

namespace zorv {

// Drops the bindings to closed domains and removes their accounts and groups from the caches. This
// is quick when no other domain can have become closed since the last call, which may have been in
// an earlier run of the agent.
void forgetClosedDomains();

// Returns the wall time at which that last happened, or 0. Member lists from before may still have
// accounts of a domain that was closed then, or lack those of one that was opened.
time_t closedDomainsChanged();

}  // namespace zorv
