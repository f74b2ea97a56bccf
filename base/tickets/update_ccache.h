// Hands a user the credentials that the agent has obtained.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>

namespace zorv {

// Replaces the cache `ccacheName` by one of that owner with `creds` in it, and returns its name.
// For an empty name it takes the user's fixed cache if that holds nothing (unless
// `krb5.cache.file.name.compat` is false), or else a new one. Throws BadDataException when
// `principal` is malformed, and what `storeUserCredentials` throws.
std::string updateUserCCache(krb5_context context, const std::string& principal,
                             const krb5_creds& creds, uid_t uid, gid_t gid,
                             std::string ccacheName = {});

}  // namespace zorv
