// Where each user's tickets are. Caches have the names that the Kerberos library takes, such as
// "FILE:/tmp/krb5cc_1000".
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>

#include "base/kerberos/ccache_ops.h"

namespace zorv {

// The name of the one cache that every user has, and one for a new cache: unique, unless the
// configuration wants the first one. Throws when that can't be made.
std::string getCCacheNameForUid(uid_t user);
std::string makeUserCCacheName(krb5_context context, uid_t user);

// A cache of the user with a valid ticket-granting ticket; empty when there is none.
// `useEnvironment` prefers the one that KRB5CCNAME names, if the user is the caller. Throws when
// it isn't known which caches there are.
std::string findUserCCache(krb5_context context, uid_t user, bool useEnvironment);
// The same one every time, as long as its ticket is valid.
std::string getUserCCache(krb5_context context, uid_t user);

// Replaces the cache by one of that owner with nothing but `creds` in it. Throws, and then a file
// is as it was.
void storeUserCredentials(krb5_context context, const std::string& cacheName,
                          const CCacheOwner& owner, const krb5_creds& creds);

}  // namespace zorv
