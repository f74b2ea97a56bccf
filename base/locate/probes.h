// Whether a controller's services can be reached from this host.
#pragma once

#include <string>

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// Tries the services that this host needs of the controller at `dc.address`, and notes in it those
// that are blocked.
void ProbePorts(DCInfo& dc, Deadline deadline);

// Sends a request for a ticket that no KDC gives. Returns 0 when it says so, ETIME when it stays
// silent, else an errno value.
int probeKdcOverUdp(const std::string& address, Deadline deadline);

// Whether a controller that has answered is good for the service: that takes the means to log on,
// too. False for one of which nothing is known.
bool checkGoodServiceIfKnown(ServiceType service, const DCInfoPtr& dc, bool writable);

}  // namespace zorv
