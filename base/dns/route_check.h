// Which of a host's addresses can be reached.
#pragma once

#include "base/dns/records.h"
#include "safe/deadline.h"

namespace zorv {

// Of several addresses, leaves the first one that accepts connections to one of the configured
// ports. When none does, the host may offer other services, and all stay.
HostentPtr preferReachable(HostentPtr host, Deadline deadline);

}  // namespace zorv
