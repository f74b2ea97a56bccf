// A computer role is a scope of a hierarchical zone's store that names a group. Its assignments
// hold on all computers in that group.
#pragma once

#include <string>
#include <string_view>

#include "base/binding/ad_binding.h"
#include "base/rights/store_source.h"

namespace zorv::sam {

// The displayName of a computer role begins with this.
inline constexpr std::string_view COMPUTER_ROLE_MARK = "$ZorvAccessZone";

// A build leaves a marker in the object cache that tells which groups the computer was in, and
// which of them gave it a role. This is the cached marker; no object when there is none.
ADObject cachedMarkerObject();
// A new marker that names no groups and is not stored.
ADObject initMarkerObject();

// Adds the computer roles of `computer` to the scope names of the stores, and their groups to the
// marker. Returns false when it has left out a malformed role. Throws when the computer's groups or
// the roles can't be read.
bool loadComputerRolesScope(ZoneStores& stores, const ADObject& marker, const ADObject& computer,
                            const StoreSource& source, CacheOps lookupFlags);

// Whether the computer's groups, or a group that gave it a role, have changed since the build that
// left `marker`. True without a marker.
bool computerRolesRequireUpdate(const ADObject& computer, const ADObject& marker,
                                CacheOps lookupFlags);

// The scope of the zone's computer role with that name; no object when there is none. Throws
// NotFoundException when the zone has no store.
ADObject SearchComputerRole(Binding& binding, std::string_view zoneDN, std::string_view roleName);

// Makes `principal` a member of the computer role's group. Does nothing when the role names no
// group that exists. For a group of another domain, `binding` must be an ADBinding; throws
// BadDataException when it isn't.
void AddPrincipalToComputerRole(ADBind& binding, const ADObject& computerRole,
                                const ADObject& principal);

}  // namespace zorv::sam
