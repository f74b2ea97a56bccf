// The upward call from this folder into the name service. It is never made under a lock.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Makes a netgroup for each directory group in the "_ngrADGroups" of `netgroup`, and adds its name
// to "_ngrMemberGroups". The default throws.
Slot<void(const ADObject& netgroup, CacheOps ops)>& createADNetgroupsSlot();

}  // namespace zorv
