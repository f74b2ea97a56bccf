// A user's Unix password hash and shadow entry, and the removal of secrets from a user object.
#pragma once

#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/foundation/shredder.h"
#include "base/object/object.h"

namespace zorv {

// Sets "_PwSync" to the name of the attribute that holds the user's hash. `zone` may name that
// attribute for all users; it may be null.
void choosePasswordSync(const ADObject& user, const ADObject& zone);

// Empty when the directory keeps no Unix password hash for the user.
Shredder getPasswordHash(const ADObject& user);

// Writes "_userPassword" and the "_shadow..." attributes, unless the user has them already. With
// `CacheOps::store` a user from the cache is written back.
void buildShadowAttrs(const ADObject& user, CacheOps ops);

// Removes what must not leave the agent: offline logon data always, and the Unix password hash,
// password times and certificate mappings unless the configuration releases them.
void censorUser(const ADObject& user);

}  // namespace zorv
