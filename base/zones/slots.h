// What this folder asks of the layers above it.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// The checks on an object that has just been extended: profile variables, root squashing,
// overrides, ignore lists and visibility. An object that fails one loses its Unix identity. The
// default throws, so that no identity is given unchecked.
Slot<void(ADObject& object, CacheOps ops)>& postExtendObjectSlot();

}  // namespace zorv
