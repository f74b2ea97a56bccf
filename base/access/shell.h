// The last step in preparing a Unix user: it decides the user's visibility and login shell.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

inline constexpr char RESTRICTED_SHELL[] = "/opt/velmora/bin/xrsh";

// Decides the user's login shell. A user who is not visible loses the Unix identity. A user without
// login rights, or refused by the PAM lists, gets `nss.shell.nologin`. A user whose roles require
// it gets RESTRICTED_SHELL; a change to or from that shell flushes the host's name-service caches.
// A nested call on the same thread does nothing. Throws what `isUserVisible` throws.
void setShell(const ADObject& user, CacheOps ops);

}  // namespace zorv
