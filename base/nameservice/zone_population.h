// Which users a population fetches in a hierarchical zone, where only those with a role are listed.
#pragma once

#include "base/zones/hierarchy.h"

namespace zorv {

// Stores the users that have a role of their own in the cache, and the users' further identities.
// When all users or a local group have a role, it stores all users of all zones. The members of
// groups with a role come with the roles' load. Does nothing in other zones. Throws when a
// controller can't be reached, and SystemException when the agent shuts down.
void populateCache(const ZoneHierarchy& zones);

// The setting "quorad.iterate.private.groups".
bool listsPrivateGroups();
// Stores the private groups of all cached users. Throws like `populateCache`.
void cachePrivateGroups();

}  // namespace zorv
