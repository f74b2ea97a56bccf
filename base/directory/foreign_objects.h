// Placeholders for users of domains that ours trusts, but that the agent may not read. They have
// "_FakeObject", and a DN for which `DN::isFakeObjDN` holds.
#pragma once

#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Whether the agent has made the object up; false for a null object.
bool isPlaceholder(const ADObject& object);

// A placeholder for a user's name. It is cached when `ops` has `store`.
ADObject getForeignUser(std::string_view name, std::string_view domain, CacheOps ops);

// The cached placeholder for a SID, or the cached object that has it in its "sIDHistory", or else
// `makeForeignObject`.
ADObject getForeignObject(const SID& sid, CacheOps ops);
// The placeholder for a SID, prepared with its zone data and cached. Null when the zone has no user
// for the SID. Throws when none is cached and the joined domain is out of reach.
ADObject makeForeignObject(const SID& sid, CacheOps ops);
// Removes the SID's placeholder from the cache.
void removeForeignObject(const SID& sid);

}  // namespace zorv
