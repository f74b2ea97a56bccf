// The checks that a user or group must pass after it got its zone data, before that data is used.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Expands the profile's variables, squashes root, and applies the overrides. The object loses its
// Unix identity when its profile is incomplete or malformed, when an override or an ignore list
// removes it, or when it is not visible in the zone. Throws when a check can't be made; the object
// must not be used then.
void postExtendObject(ADObject& object, CacheOps ops);

}  // namespace zorv
