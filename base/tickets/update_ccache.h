// Writes credentials that the agent has obtained into a user's credential cache.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>

namespace zorv {

// Replaces the cache `ccacheName` by a cache that belongs to `uid` and `gid` and holds `creds`, and
// returns the cache's name. When `ccacheName` is empty, the user's cache with the fixed name is
// used if it holds nothing (unless `krb5.cache.file.name.compat` is false); otherwise a new cache
// is created. Throws BadDataException when `principal` is malformed, and what
// `storeUserCredentials` throws.
std::string updateUserCCache(krb5_context context, const std::string& principal,
                             const krb5_creds& creds, uid_t uid, gid_t gid,
                             std::string ccacheName = {});

}  // namespace zorv
