// The upward calls of this folder, which higher layers fill at start-up.
#pragma once

#include "base/foundation/slot.h"

namespace zorv {

// Whether the agent runs in this process. After an error in the configuration the agent goes on to
// the next controller, while other programs report the error to their user.
Slot<bool()>& agentExistsSlot();

}  // namespace zorv
