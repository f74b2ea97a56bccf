// Decides which users need multi-factor authentication (MFA) in a zone that is not hierarchical.
// The keys `quorad.legacyzone.mfa.*` list the users and groups.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Returns whether an entry of `list` is one of the user's directory names.
bool IsObjectInList(const ADObject& user, const std::vector<std::string>& list);

// Returns whether the user must use MFA. Also true when a list, a listed group or the user's groups
// can't be read. Throws SystemException in a hierarchical zone.

// Also true when a list, a listed group or the user's groups can't be read.
bool IsMfaRequiredUser(const ADObject& user, CacheOps ops);
// Returns whether the user may log in while MFA is out of order. Throws SystemException in a
// hierarchical zone.
bool IsMfaRescueUser(const ADObject& user);

// Looks up each group that requires MFA, so that the cache has it when the domain is unreachable.
void FetchMfaRequiredGroups();
// Calls `FetchMfaRequiredGroups` now, and then periodically on the queue "bg-SECOND". Call it once
// the zone hierarchy is loaded. It does nothing in a hierarchical zone.
void RefreshMfaGroups();

}  // namespace zorv
