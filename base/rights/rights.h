// Queries to the authorization store: which roles a user holds and what they grant.
//
// All answers come from the cache file /var/velmorix/xr.cache, also while the domain is
// unreachable. Any thread may call these functions. While a cache is installed, no query waits for
// a load. When the cache is missing or damaged, the query builds it, or waits a limited time for a
// running build.
//
// Every query throws a ZORVException when there is no cache and none could be built. This includes
// a query that the first build itself causes, for instance by fetching a user. An exception means
// "could not ask": callers must not store it as "has no role".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/object/object.h"
#include "base/rights/answers.h"

namespace zorv::sam {

// Returns whether role-based authorization is on: always in a hierarchical zone, never in an auto
// zone, and in a classic zone when both `xr.enabled` and the zone's store enable it. Throws when
// the zone hierarchy can't be loaded, or when the store is unreachable and was never read.
bool Enabled();

// Returns whether a role allows the directory user to use the PAM application now. Returns false
// when authorization is off or the query fails.
bool PamAppOk(const ADObject& user, std::string_view application);

// Returns whether the directory user must get the restricted shell. Returns false when
// authorization is off, and true when the query fails.
bool IsSandBoxed(const ADObject& user, Answer answer = Answer::exact);

// Returns the next time at which one of the directory user's roles begins or ceases to apply, in
// seconds since 1970. Returns 0 when there is no such time, authorization is off or the query
// fails.
int64_t NextCutoff(const ADObject& user);

// Returns what the user's roles grant now, or nothing when the user has no assignment or
// authorization is off. Throws when the query fails.
std::optional<SysRights> GetSysRights(const ADObject& user, Answer answer = Answer::exact);
std::optional<SysRights> GetSysRights(const LocalUser& user, Answer answer = Answer::exact);

// Returns whether a role is assigned to the directory user himself, not only through a group.
// Returns false when authorization is off or the query fails.
bool HasOwnRoles(const ADObject& user);

// Returns a header object, followed by one object for each assignment, PAM right and command right,
// whose "tname" is "a", "p" or "c". The header has "version", and also "offline" when the user has
// no roles and DNS is down. The list is empty when authorization is off. Throws when the query
// fails.
ADObjectList GetRolesForUser(const ADObject& user);
ADObjectList GetRolesForUser(const LocalUser& user);

// Return the principals that have a role assignment; none when authorization is off. Both functions
// throw when the query fails.
Assignments GetAssignments(Roles roles);
LocalAccountAssignments GetAssignmentsForLocal(Roles roles);

// Returns the local accounts that have a role which always permits login, leaving out assignments
// that have ended. Returns nothing when authorization is off or the query fails.
std::optional<LocalAccountAssignments> GetAlwaysPermitLoginRAs();

// Returns when the installed cache was built, or nothing when authorization is off or there is no
// usable cache. This function never builds a cache and never throws.
std::optional<int64_t> GetDBTime();

// Returns a text for diagnostics: the state of the cache, and the groups that have roles.
std::string PermoraInfo();

}  // namespace zorv::sam
