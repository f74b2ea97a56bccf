// The steps of `SniffDC`, for searches that ask many controllers at once.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/locate/dc_info.h"
#include "safe/deadline.h"

namespace zorv {

// Asks the controller who it is. `up` in the result tells whether it answered in time. Throws when
// its name can't be looked up.
DCInfo pingDC(std::string_view name, std::string_view domain, std::chrono::nanoseconds timeout,
              Deadline deadline);

// Tries the services of a controller that has answered, as `ProbePorts` does, and remembers it.
DCInfoPtr completeDCInfo(DCInfo dc, std::optional<ServiceType> purpose, Deadline deadline);

// What is known, unless it is too old. Where there is a background queue the old record is given
// out once more while that one asks the controller.
DCInfoPtr internalGetDCInfo(std::string_view name);

}  // namespace zorv
