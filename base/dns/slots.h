// The upward calls of this folder, which higher layers fill at start-up.
#pragma once

#include <string>

#include "base/foundation/slot.h"

namespace zorv {

// Sets the clock from a time server of the domain. Returns false when that failed.
Slot<bool(const std::string& domain)>& domainTimeSlot();

}  // namespace zorv
