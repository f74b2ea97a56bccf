// The calls from this folder into higher layers.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Returns whether the user is visible in the zone on this host. Throws until base/access fills it.
Slot<bool(const ADObject& user, CacheOps ops)>& isUserVisibleSlot();

}  // namespace zorv
