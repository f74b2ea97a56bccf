// What this folder asks of the layers above it.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Checks an object that has just been extended: it expands profile variables and applies root
// squashing, overrides, ignore lists and visibility. An object that fails a check loses its Unix
// identity. The default throws, so that no object gets an identity unchecked.
Slot<void(ADObject& object, CacheOps ops)>& postExtendObjectSlot();

}  // namespace zorv
