// Probing a KDC over UDP.
#pragma once

#include <string>

#include "safe/deadline.h"

namespace zorv {

// Sends a request that no KDC grants. Returns 0 when any answer comes, ETIME when the KDC stays
// silent, and another errno value for any other failure.
int probeKdcOverUdp(const std::string& address, Deadline deadline);

}  // namespace zorv
