// Resolves and matches the account names in the allow lists, which may have any form that `ADNames`
// parses. A name in a blocked domain matches no account.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/foundation/properties.h"
#include "base/object/object.h"

namespace zorv::autozone {

// Returns whether one of `names` names `account`. An account name without a domain matches in every
// domain, but a user's only if the joined domain has no user of that name. Throws when the joined
// domain could not be asked.
bool isObjectInList(const ADObject& account, const ValueList& names);

// Finds the user or group `name`. Returns a null object when `category` has no such object. Throws
// when the directory could not be asked.
ADObject findUserGroupObject(const std::string& name, std::string_view category, CacheOps ops);

// Returns `account`, prepared again if it has no Unix identity, since it may be entitled to one by
// now. Returns a null object when `account` is null or a negative entry.
ADObject ensureRequiredAttributes(const ADObject& account, CacheOps ops);

}  // namespace zorv::autozone
