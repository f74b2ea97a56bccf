// Computes a user's Unix groups: the groups in the user's "_groupSidList" that have a Unix name in
// the zone, and the groups to which an override adds the user. Call `fetchGroups` first.
#pragma once

#include "base/object/object.h"

namespace zorv {

// Says whether `getUserGroupsByZone` may be used for a user who is in more groups than the zone
// has.
enum class ZoneGroupsIteration { allowed, refused };

// Writes "_primaryGroup", "_requiredGroups", "_requiredGIDs", "_unixGroups" and "_unixGIDs" into
// `user` and its cached copy, and appends the groups to `found` unless that is null. The primary
// group can be there twice. When the directory cannot be asked, the user keeps its previous groups
// and the result is false. When only another domain or a parent zone cannot be asked, the user
// keeps the groups that it had from there, and "_UnixMembershipAcquired" keeps the time of the last
// complete list.
bool refreshUnixGroups(const ADObject& user, ADObjectList* found = nullptr,
                       ZoneGroupsIteration iteration = ZoneGroupsIteration::allowed);

// The two functions below return the required groups and then the other groups, each part sorted by
// name. They throw when the directory cannot be asked.

// Searches the zones for the user's groups.
ADObjectList getUserGroupsByUser(const ADObject& user);
// Lists all groups of the zones and tests the user against each. Stores the number of groups in
// "quorad.zone.group.count".
ADObjectList getUserGroupsByZone(const ADObject& user);

}  // namespace zorv
