// Reads a user's groups from a Kerberos PAC, which needs no LDAP search. Each function fills
// "_groupSidList" when it succeeds; otherwise it logs the reason and leaves the user unchanged.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

enum class TgtGroups {
    none = 0,
    // The list was taken from the PAC of a new TGT.
    fetched = 1,
    // The list came from an earlier TGT, which has not ended yet.
    stillValid = 2,
    // The list was taken from the TGT of a smart-card logon, which has not ended yet.
    fromPkinit = 3,
};

// Takes the groups from the user's own TGT, if the user has processes on this host. Only a TGT
// shows time-limited memberships.
TgtGroups GetTGTPACGroups(const ADObject& user, CacheOps ops);

// Takes the groups from an S4U2Self ticket for the user. Returns whether that succeeded.
bool GetS4UGroups(const ADObject& user, CacheOps ops);

// Whether the domain is down or its KDC has not answered lately, so that `GetS4UGroups` can't tell
// the groups of its users.
bool isKdcSilent(const std::string& domain);

}  // namespace zorv
