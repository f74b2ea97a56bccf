// A sign of life from a KDC over UDP.
#pragma once

#include <string>

#include "safe/deadline.h"

namespace zorv {

// Sends a request that no KDC grants. Returns 0 when it says so, ETIME when it stays silent, else
// an errno value.
int probeKdcOverUdp(const std::string& address, Deadline deadline);

}  // namespace zorv
