// What this folder asks of higher layers.
#pragma once

#include <string>

#include "base/foundation/slot.h"

namespace zorv {

// Sets the clock by a time server of the domain. False when that didn't work.
Slot<bool(const std::string& domain)>& domainTimeSlot();

}  // namespace zorv
