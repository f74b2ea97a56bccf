// What this folder asks of the name service. It is not called under a lock.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Makes a netgroup for each directory group in the "_ngrADGroups" of `netgroup`, and adds its name
// to "_ngrMemberGroups". The default throws.
Slot<void(const ADObject& netgroup, CacheOps ops)>& createADNetgroupsSlot();

}  // namespace zorv
