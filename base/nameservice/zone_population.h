// The population of the cache in a hierarchical zone, where only users with a role are listed.
#pragma once

#include "base/directory/deferred_failure.h"
#include "base/zones/hierarchy.h"

namespace zorv {

// Caches the users to whom a role is assigned directly, and all secondary identities ("altGuid").
// When a role is assigned to all users or to a local group, it caches all users of all zones. The
// members of directory groups with a role are cached when the roles are loaded. Does nothing in
// other kinds of zone. Throws when no controller can be reached, and throws SystemException when
// the agent shuts down.
void populateCache(const ZoneHierarchy& zones);

// Caches the objects of `type` in all zones that match `filter`. Goes on when another domain than
// the host's own can't be asked; `outage` then keeps the failure.
void populateFromSchemas(const ZoneHierarchy& zones, DSObjectType type, std::string_view filter,
                         DeferredFailure& outage);

// Returns the value of "quorad.iterate.private.groups".
bool listsPrivateGroups();
// Stores the private groups of all cached users. Throws like `populateCache`.
void cachePrivateGroups();

}  // namespace zorv
