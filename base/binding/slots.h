// What this folder asks of higher layers.
#pragma once

#include "base/foundation/slot.h"

namespace zorv {

// Whether the agent runs in this process. It goes on trying controllers where other programs tell
// their user what is wrong with the configuration.
Slot<bool()>& agentExistsSlot();

}  // namespace zorv
