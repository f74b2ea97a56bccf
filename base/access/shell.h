// The last step in preparing a Unix user: whether the user stays visible, and with which shell.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

inline constexpr char RESTRICTED_SHELL[] = "/opt/velmora/bin/xrsh";

// A user who isn't visible loses the Unix identity. One who has no login rights, or whom the PAM
// lists refuse, gets `nss.shell.nologin`; one whose roles ask for it gets the restricted shell.
// When a user changes to that shell or back, the host's name-service caches are
// flushed. A call made while another one runs on the same thread does nothing. Throws what
// `isUserVisible` throws.
void setShell(const ADObject& user, CacheOps ops);

}  // namespace zorv
