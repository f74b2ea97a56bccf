// Applies the passwd and group overrides of users/override_list.h. The first entry that matches an
// object decides, and a list that changes anything removes every object that no entry matches.
#pragma once

#include "base/object/object.h"
#include "base/users/override_list.h"

namespace zorv {

// Whether the entry's key stands for the object. Throws when the key names a group and the user's
// membership can't be told.
bool MatchEntry(const OverrideEntry& entry, const ADObject& object);

// These change the object as its entry says. They return false when the object is not to be shown,
// and throw when the list or a membership that it depends on can't be read.
bool NssOverrideUser(const ADObject& user);
bool NssOverrideGroup(const ADObject& group);

// The groups whose members an override sets.
ADObjectList NssGetOverrideGroupsWithMembers();

// Refreshes the members of the groups that the passwd overrides name with "@".
void NssRefreshPasswdOverrideGroups();

// Adds the members that the local group file lists for a group with the same name and gid.
void AddLocalGroupMembers(const ADObject& group);

}  // namespace zorv
