// Applies the passwd and group overrides of users/override_list.h. The first entry that matches an
// object decides. An object that matches no entry is removed, unless the list is empty.
#pragma once

#include "base/object/object.h"
#include "base/users/override_list.h"

namespace zorv {

// Returns whether the entry's key matches the object. Throws when the key is "@group" and the
// user's membership can't be determined.
bool MatchEntry(const OverrideEntry& entry, const ADObject& object);

// Apply the first matching entry to the object. Both functions return false when the object must be
// hidden, and throw when the list or a membership that it depends on can't be read.
bool NssOverrideUser(const ADObject& user);
bool NssOverrideGroup(const ADObject& group);

// Returns the groups whose member lists are set by an override.
ADObjectList NssGetOverrideGroupsWithMembers();

// Refreshes the members of the groups that the passwd overrides name with "@". Throws at the end
// when one of the groups could not be asked about.
void NssRefreshPasswdOverrideGroups();

// Adds the members that the local group file lists for a group with the same name and gid.
void AddLocalGroupMembers(const ADObject& group);

}  // namespace zorv
