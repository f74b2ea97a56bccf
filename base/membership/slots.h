// What this folder asks of the layers above it.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Whether the zone shows the user on this host. By default it throws: nobody could be asked.
Slot<bool(const ADObject& user, CacheOps ops)>& isUserVisibleSlot();

}  // namespace zorv
