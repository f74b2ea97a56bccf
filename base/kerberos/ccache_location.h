// Where users' credential caches are, as configured.
#pragma once

#include <string>

namespace zorv {

enum class CCacheType { file = 0, kcm = 1, memory = 2 };

// Files, unless `krb5.cache.type` is "KCM".
CCacheType configuredCCacheType();

// These two are empty when nothing is configured or when it doesn't pass the check that is
// configured with it: the Kerberos library's own place then holds.
std::string configuredCCacheDir();
std::string configuredKcmSocket();

// Whether users can keep their caches there, safe from each other: a directory like /tmp.
bool IsKrb5CCacheDirValid(const std::string& path);
// Whether nobody but root can put another socket there. The socket need not exist.
bool isKcmSocketPathValid(const std::string& path);

}  // namespace zorv
