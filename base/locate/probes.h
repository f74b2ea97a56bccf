// Whether a controller's services can be reached from this host.
#pragma once

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// Tries the untried services of the controller at `dc.address`, and notes there which of them are
// blocked. With a `purpose` these are only the ones that this service needs, since a filtered port
// takes the whole time-out. Each has the configured time-out, all together the deadline.
void ProbePorts(DCInfo& dc, std::optional<ServiceType> purpose, Deadline deadline);
// Whether all that the service needs has been tried.
bool isProbedFor(ServiceType service, const DCInfo& dc);

// Whether a controller that has answered is good for the service. That takes the means to log on
// too.
bool CheckGoodService(ServiceType service, const DCInfo& dc, bool writable);
// The same, and false when nothing is known of the controller.
inline bool checkGoodServiceIfKnown(ServiceType service, const DCInfoPtr& dc, bool writable) {
    return dc && CheckGoodService(service, *dc, writable);
}

}  // namespace zorv
