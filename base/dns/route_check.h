// The route check: finds out which of a host's addresses can be reached.
#pragma once

#include "base/dns/records.h"
#include "safe/deadline.h"

namespace zorv {

// Returns `host` with only its first address that accepts a connection to one of the ports in
// `dns.route.check.port`. When no address does, all stay, since the host may offer other services.
HostentPtr preferReachable(HostentPtr host, Deadline deadline);

}  // namespace zorv
