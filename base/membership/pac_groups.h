// The two sources of a user's groups that need no search. Each fills "_groupSidList" when it
// succeeds, and otherwise logs why and leaves the user as it was.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

enum class TgtGroups {
    none = 0,
    // From the PAC of a new TGT.
    fetched = 1,
    // The list came from an earlier TGT, which has not ended yet.
    stillValid = 2,
    // From the TGT of a smart-card logon, which has not ended yet.
    fromPkinit = 3,
};

// For a user who has processes on this host: the groups in the user's own TGT. Only that tells
// memberships that last for a limited time.
TgtGroups GetTGTPACGroups(const ADObject& user, CacheOps ops);

// The groups in a ticket that this computer gets in the user's name.
bool GetS4UGroups(const ADObject& user, CacheOps ops);

}  // namespace zorv
