// Removing credential caches that their users no longer need. What could not be asked or read keeps
// a cache.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <optional>
#include <string>

namespace zorv {

// Removes a cache of the user, unless the configuration keeps it: always, or as long as the user is
// on this host where all logons share one cache. Throws a ZORVException when that isn't known, or
// when the cache can't be removed or is not its owner's. The owner is the user's Unix identity,
// unless a tool names the one for which it has logged on as that user.
void clearCCache(krb5_context context, const std::string& userName, const std::string& cacheName,
                 std::optional<uid_t> owner = std::nullopt);

// Looks through the caches of all users of the directory and removes those that the configuration
// doesn't keep, as `krb5.cache.clean` says. One pass at a time.
void cleanCCaches(krb5_context context);

}  // namespace zorv
