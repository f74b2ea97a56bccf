// Credential caches in files, for root: their folders are open to users, who can make, exchange and
// lock files there at any moment.
#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>

#include "safe/descriptor.h"

namespace zorv {

// Where users' caches are.
std::string getKrb5CCacheDir();

// A copy in memory, which can be read without waiting for anybody. Throws BaseException
// PERMISSION_ERROR when there is no regular file, or none of `owner`; else SystemException.
Descriptor copyCCacheFile(const std::string& path, std::optional<uid_t> owner = std::nullopt);
// The file itself when nobody but the caller can open it, else such a copy.
Descriptor holdCCacheFile(const std::string& path);

// Removes a user's cache; a missing one is no error. Throws as `replaceCCacheFile`.
void removeCCacheFile(const std::string& path, uid_t user);

// Replaces the file in one step by what `write` makes at the path that it gets, and gives that to
// the user. Nobody can lead this to another file. Throws BaseException PERMISSION_ERROR when the
// folder is neither for caches nor open to the user, or when the file is somebody else's; else
// SystemException. The file is then as it was.
void replaceCCacheFile(const std::string& path, uid_t user, gid_t group,
                       const std::function<void(const std::string& path)>& write);

}  // namespace zorv
