// A computer role is a scope in a hierarchical zone's store that names a group. The scope's
// assignments apply on all computers in that group.
#pragma once

#include <string>
#include <string_view>

#include "base/binding/ad_binding.h"
#include "base/rights/store_source.h"

namespace zorv::sam {

// The displayName of a computer role begins with this.
inline constexpr std::string_view COMPUTER_ROLE_MARK = "$ZorvAccessZone";

// Returns the marker that the last build left in the object cache, or a null object. The marker
// lists the computer's groups at that time, and the groups that gave it a computer role.
ADObject cachedMarkerObject();
// Returns a new marker without groups. It is not stored.
ADObject initMarkerObject();

// Returns whether the computer has joined or left any group since the build that left `marker`. The
// cached answers about computer roles then date from another time: a role that the host has not had
// since may have been changed or deleted.
bool hasOtherGroups(const ADObject& computer, const ADObject& marker, CacheOps ops);

// Adds the computer roles of `computer` to the scope names of `stores`, and their groups to
// `marker`. Returns false when it skipped a malformed computer role. Throws when the computer's
// groups or the computer roles can't be read.
bool loadComputerRolesScope(ZoneStores& stores, const ADObject& marker, const ADObject& computer,
                            const StoreSource& source, CacheOps lookupFlags);

// Returns whether the computer's groups, or a group that gave it a computer role, have changed
// since the build that left `marker`. Returns true when `marker` is null.
bool computerRolesRequireUpdate(const ADObject& computer, const ADObject& marker,
                                CacheOps lookupFlags);

// Returns the scope object of the zone's computer role with that name, or a null object. Throws
// NotFoundException when the zone has no store.
ADObject SearchComputerRole(Binding& binding, std::string_view zoneDN, std::string_view roleName);

// Makes `principal` a member of the computer role's group. Does nothing when the role names no
// existing group. If the group is in another domain, `binding` must be an ADBinding, or else
// BadDataException is thrown.
void AddPrincipalToComputerRole(ADBind& binding, const ADObject& computerRole,
                                const ADObject& principal);

}  // namespace zorv::sam
