// Naming, finding and writing users' credential caches. All cache names are full names, such as
// "FILE:/tmp/krb5cc_1000".
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>

#include "base/kerberos/ccache_ops.h"

namespace zorv {

// Returns the user's fixed cache name for the configured cache type.
std::string getCCacheNameForUid(uid_t user);
// Returns the name for a new cache of the user: a unique name, or the fixed name when
// `krb5.unique.cache.files` is false. Throws when the unique name can't be reserved.
std::string makeUserCCacheName(krb5_context context, uid_t user);

// Returns the name of one of the user's caches that holds a valid TGT, or an empty string. With
// `useEnvironment`, the cache in KRB5CCNAME is tried first if `user` is the caller's real uid.
// Throws when the caches can't be listed.
std::string findUserCCache(krb5_context context, uid_t user, bool useEnvironment);
// Like `findUserCCache`, but returns the same cache on every call as long as its TGT is valid.
std::string getUserCCache(krb5_context context, uid_t user);

// Replaces the cache by a cache that belongs to `owner` and holds only `creds`. Throws on failure,
// and a FILE cache is then unchanged.
void storeUserCredentials(krb5_context context, const std::string& cacheName,
                          const CCacheOwner& owner, const krb5_creds& creds);

}  // namespace zorv
