// What the agent does when domains have become closed (base/domains/closed_domains.h).
#pragma once

namespace zorv {

// Drops the bindings to closed domains and removes their accounts and groups from the caches. This
// is quick when no other domain can have become closed since the last call, which may have been in
// an earlier run of the agent.
void forgetClosedDomains();

}  // namespace zorv
