// The upward calls of this folder, which higher layers fill at start-up.
#pragma once

#include <string>

#include "base/foundation/slot.h"

namespace zorv {

// The address at which the controller `server` answered last, such as "10.1.2.3". Returns `server`
// itself when no address is known, and by default.
Slot<std::string(const std::string& server)>& lastKnownAddressSlot();

}  // namespace zorv
