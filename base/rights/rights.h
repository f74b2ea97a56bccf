// Questions to the authorization store: which roles a user holds and what they grant.
//
// All answers come from the cache /var/velmorix/xr.cache, also while the domain is out of reach,
// and any thread may ask. While a cache is installed, no question waits for a load. When the cache
// is missing or damaged, the question builds it, or waits a limited time for the build that runs.
//
// Every question throws a ZORVException when there is no cache and none could be built. That is
// always so for a question that a build itself causes, as when it fetches a user. A failure means
// "could not ask": callers must not store it as "has no role".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/object/object.h"
#include "base/rights/answers.h"

namespace zorv::sam {

// Whether role-based authorization is on: always in a hierarchical zone, never in an auto zone, and
// in a classic zone when `xr.enabled` and the zone's store say so. Throws when that can't be told:
// the zone hierarchy is not loaded, or the store was never read and is out of reach.
bool Enabled();

// Whether a role lets the directory user use the PAM application now. False when authorization is
// off or the query fails.
bool PamAppOk(const ADObject& user, std::string_view application);

// Whether the directory user must get the restricted shell. False when authorization is off, true
// when the query fails.
bool IsSandBoxed(const ADObject& user, Answer answer = Answer::exact);

// When the directory user's rights change next through a start, an end or a time box, in seconds
// since 1970. 0 when they never do, when authorization is off or the query fails.
int64_t NextCutoff(const ADObject& user);

// What the user's roles grant now. Nothing when the user has no assignment or authorization is off.
// Throws when the query fails.
std::optional<SysRights> GetSysRights(const ADObject& user, Answer answer = Answer::exact);
std::optional<SysRights> GetSysRights(const LocalUser& user, Answer answer = Answer::exact);

// A header object ("version", and "offline" when there are neither roles nor DNS), then one object
// for each assignment, PAM right and command right, whose "tname" is "a", "p" or "c". Empty when
// authorization is off. Throws when the query fails.
ADObjectList GetRolesForUser(const ADObject& user);
ADObjectList GetRolesForUser(const LocalUser& user);

// Who has a role assignment. Empty when authorization is off. Both throw when the query fails.
Assignments GetAssignments(Roles roles);
LocalAccountAssignments GetAssignmentsForLocal(Roles roles);

// The local accounts with a role that always permits login, without assignments that have ended.
// Nothing when authorization is off or the query fails.
std::optional<LocalAccountAssignments> GetAlwaysPermitLoginRAs();

// When the installed cache was built. Nothing when authorization is off or there is no usable
// cache; this question builds none and never throws.
std::optional<int64_t> GetDBTime();

// The state of the cache and the groups that have roles, for people to read.
std::string PermoraInfo();

}  // namespace zorv::sam
