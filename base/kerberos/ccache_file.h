// Safe access to FILE credential caches for a process that runs as root. Users can create, swap and
// lock files in a cache directory at any moment.
#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>

#include "safe/descriptor.h"

namespace zorv {

// Returns the directory of users' FILE caches: `quorad.krb5.ccache.dir`, by default "/tmp".
std::string getKrb5CCacheDir();

// Copies a cache file into memory, where no user's lock can block the reader. Throws BaseException
// PERMISSION_ERROR when `path` is not a regular file or doesn't belong to `owner`, and
// SystemException for other failures.
Descriptor copyCCacheFile(const std::string& path, std::optional<uid_t> owner = std::nullopt);
// Opens the cache file itself if only the caller has access to it. Otherwise returns a copy, as
// `copyCCacheFile` does.
Descriptor holdCCacheFile(const std::string& path);

// Removes the cache file of `user`; a missing file is no error. Throws like `replaceCCacheFile`.
void removeCCacheFile(const std::string& path, uid_t user);

// Replaces the cache file atomically. `write` creates the new cache at a private temporary path;
// the file is then given to `user` and `group` and moved to `path`. Links that users plant can't
// redirect the write. Throws BaseException PERMISSION_ERROR when the directory is neither the cache
// directory nor writable for the user, or when the old file belongs to another user, and
// SystemException for other failures. After a failure the old file is unchanged.
void replaceCCacheFile(const std::string& path, uid_t user, gid_t group,
                       const std::function<void(const std::string& path)>& write);

}  // namespace zorv
