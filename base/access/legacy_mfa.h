// Who needs multi-factor authentication in a zone that has no roles to say so. The keys
// `quorad.legacyzone.mfa.*` name the users and groups.
#pragma once

#include <string>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Whether an entry of `list` is one of the user's directory names.
bool IsObjectInList(const ADObject& user, const std::vector<std::string>& list);

// These two throw SystemException in a hierarchical zone.

// Also true when a list, a listed group or the user's groups can't be read.
bool IsMfaRequiredUser(const ADObject& user, CacheOps ops);
// Whether the user may log in while multi-factor authentication doesn't work.
bool IsMfaRescueUser(const ADObject& user);

// Brings the listed groups in the cache up to date.
void FetchMfaRequiredGroups();
// The same, now and then periodically on the queue "bg-SECOND". To be called once the zone
// hierarchy is loaded; does nothing in a hierarchical zone.
void RefreshMfaGroups();

}  // namespace zorv
