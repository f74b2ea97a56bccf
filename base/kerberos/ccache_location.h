// Where users' credential caches are, as configured.
#pragma once

#include <string>

namespace zorv {

enum class CCacheType { file = 0, kcm = 1, memory = 2 };

// Returns the type of users' caches: `kcm` when `krb5.cache.type` is "KCM", otherwise `file`.
CCacheType configuredCCacheType();

// Return `quorad.krb5.ccache.dir` and `krb5.conf.kcm.socket.path`. The result is empty, which
// stands for the default location, when the key is not set, or when its `.secure.usable.check` key
// is true and the path fails the check below.
std::string configuredCCacheDir();
std::string configuredKcmSocket();

// Whether users can keep their caches in the directory safe from each other. Like /tmp, it must
// belong to root, be writable for all and have the sticky bit.
bool IsKrb5CCacheDirValid(const std::string& path);
// Whether only root can create or replace a socket at `path`. The socket need not exist.
bool isKcmSocketPathValid(const std::string& path);

}  // namespace zorv
