// The checks that an object passes after it got its zone data, and before anybody uses that data.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Expands the profile's variables, squashes root, and applies the overrides. An object loses its
// Unix identity when its profile is partial or malformed, an override or an ignore list removes it,
// or it isn't visible in the zone. When a check can't be made this throws, and the object must not
// be used.
void postExtendObject(ADObject& object, CacheOps ops);

}  // namespace zorv
