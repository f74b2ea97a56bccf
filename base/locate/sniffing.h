// The steps of `SniffDC`, for searches that sniff many controllers at once.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// Sends the LDAP ping and returns a record whose services are not probed yet. Its `up` tells
// whether the controller answered in time. Throws when DNS could not be asked for the name.
DCInfo pingDC(std::string_view name, std::string_view domain, std::chrono::nanoseconds timeout,
              Deadline deadline);

// Probes the services of a controller that is up, as `ProbePorts` does, and stores the record.
DCInfoPtr completeDCInfo(DCInfo dc, std::optional<ServiceType> purpose, Deadline deadline);

// The controller's record; null when there is none or it has expired. When the background queue
// exists, an expired record is still returned, and the queue is told to sniff the controller again.
DCInfoPtr internalGetDCInfo(std::string_view name);

}  // namespace zorv
