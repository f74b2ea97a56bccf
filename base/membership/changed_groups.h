// When a user has joined or left groups, the cached member lists of those groups are out of date.
#pragma once

#include <string>
#include <vector>

namespace zorv {

// While this file exists, the next load of the authorization store reads from the directory.
inline constexpr char RIGHTS_MARKER_FILE[] = "/var/velmorix/.xr.cache.needs.refreshing";

// Compares a user's old and new sorted lists of group SIDs. Each cached group that is in only one
// list gets a background refresh of its members, or is removed from the cache if
// `quorad.user.flush.changed.parent.groups` is on. Failures are logged.
void ScheduleGroupMemberRefreshIfDifferent(const std::vector<std::string>& before,
                                           const std::vector<std::string>& now);

}  // namespace zorv
