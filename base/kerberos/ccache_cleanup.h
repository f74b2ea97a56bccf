// Removing credential caches that their users no longer need. A cache stays whenever the directory
// can't be asked about its owner or the cache can't be read.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <optional>
#include <string>

namespace zorv {

// Removes one cache of a user. The cache stays when the user is in `krb5.cache.clean.exclusion` or
// in the infinite-renewal lists, or when `krb5.unique.cache.files` is false and the user still has
// processes. The cache must belong to the uid `owner`, by default the uid of `userName`. Throws a
// ZORVException when the lists can't be evaluated, when the cache belongs to another user, or when
// it can't be removed.
void clearCCache(krb5_context context, const std::string& userName, const std::string& cacheName,
                 std::optional<uid_t> owner = std::nullopt);

// Makes one pass over the FILE and KCM caches of all directory users, and removes those that are no
// longer needed. `krb5.cache.clean` chooses which: "vxq" (caches that the agent made), "all" or
// "off". The caller must not run two passes at once.
void cleanCCaches(krb5_context context);

}  // namespace zorv
