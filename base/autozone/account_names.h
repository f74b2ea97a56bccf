// Accounts by the names that an administrator writes into the allow lists: any form of `ADNames`.
// A name of a blocked domain stands for no account.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/foundation/properties.h"
#include "base/object/object.h"

namespace zorv::autozone {

// Whether one of the names is the account's. A bare account name matches in every domain. The
// directory is not asked.
bool isObjectInList(const ADObject& account, const ValueList& names);

// No object when there is none of the category. Throws when the directory could not be asked.
ADObject findUserGroupObject(const std::string& name, std::string_view category, CacheOps ops);

// Prepares a user or group without Unix identity again, since it may be entitled to one by now.
// Returns no object for one that is not usable.
ADObject ensureRequiredAttributes(const ADObject& account, CacheOps ops);

}  // namespace zorv::autozone
