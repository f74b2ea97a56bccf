// A user's Unix password hash and shadow entry, and the removal of secrets from a user object.
#pragma once

#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/foundation/shredder.h"
#include "base/object/object.h"

namespace zorv {

// Sets "_PwSync" to the name of the attribute that holds the user's password hash. If `zone` is not
// null and has "_ZonePwSync", that setting decides.
void choosePasswordSync(const ADObject& user, const ADObject& zone);

// Returns the user's Unix password hash, which is empty when the directory has none.
Shredder getPasswordHash(const ADObject& user);

// Writes "_userPassword" and the "_shadow..." attributes, unless the user has them already. With
// `CacheOps::store` a user from the cache is written back.
void buildShadowAttrs(const ADObject& user, CacheOps ops);

// Removes secrets before a user object leaves the agent. The offline logon data is always removed.
// The Unix password hash, the password times and the certificate mappings are removed unless
// `nss.passwd.hash`, `nss.passwd.info.hide` and `smartcard.name.mapping` allow them.
void censorUser(const ADObject& user);

}  // namespace zorv
