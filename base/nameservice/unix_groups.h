// The groups of a user as Unix knows them: those of the user's "_groupSidList" that have a name in
// the zone, and those whose members an override sets. `fetchGroups` comes first.
#pragma once

#include "base/object/object.h"

namespace zorv {

// Whether a user with more groups than the zone has may be tested against all of the zone's.
enum class ZoneGroupsIteration { allowed, refused };

// Writes "_primaryGroup", "_requiredGroups", "_requiredGIDs", "_unixGroups" and "_unixGIDs" into
// the user and its cached copy, and appends the groups to `found` unless that is null. When the
// directory can't be asked, the user keeps the groups that it had and the result is false.
bool refreshUnixGroups(const ADObject& user, ADObjectList* found = nullptr,
                       ZoneGroupsIteration iteration = ZoneGroupsIteration::allowed);

// These two return the required groups and then the others, each sorted by name. They throw when
// the directory can't be asked.

// Searches the zones for the user's groups.
ADObjectList getUserGroupsByUser(const ADObject& user);
// Lists all groups of the zones, and notes their number in "quorad.zone.group.count".
ADObjectList getUserGroupsByZone(const ADObject& user);

}  // namespace zorv
