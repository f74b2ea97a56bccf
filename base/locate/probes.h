// Probes that find out which of a controller's services can be reached from this host.
#pragma once

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// Probes the untried services at `dc.address`, and notes the blocked ones in `dc`. With a
// `purpose`, only the ports that this service needs are probed, since a filtered port costs the
// whole time-out. Each probe may take `quorad.tcp.connect.timeout`; `deadline` limits all of them
// together.
void ProbePorts(DCInfo& dc, std::optional<ServiceType> purpose, Deadline deadline);
// Whether every port that `service` needs has been probed.
bool isProbedFor(ServiceType service, const DCInfo& dc);

// Whether a controller that has answered can be used for `service`. For every service but NTP, its
// KDC and its password service must be reachable too.
bool CheckGoodService(ServiceType service, const DCInfo& dc, bool writable);
// Like `CheckGoodService`, and false when `dc` is null.
inline bool checkGoodServiceIfKnown(ServiceType service, const DCInfoPtr& dc, bool writable) {
    return dc && CheckGoodService(service, *dc, writable);
}

}  // namespace zorv
