// What this folder asks of higher layers.
#pragma once

#include <string>

#include "base/foundation/slot.h"

namespace zorv {

// The address at which a controller answered last, as "10.1.2.3", or its name when that isn't
// known, which is the default.
Slot<std::string(const std::string& server)>& lastKnownAddressSlot();

}  // namespace zorv
