// When a user has joined or left groups, the cached member lists of those groups are out of date.
#pragma once

#include <string>
#include <vector>

namespace zorv {

// While this file exists, the next load of the authorization store reads from the directory.
inline constexpr char RIGHTS_MARKER_FILE[] = "/var/velmorix/.xr.cache.needs.refreshing";

// Has each cached group whose SID is in only one of the sorted lists refreshed in the background,
// or removes it from the cache, as the "quorad.user." keys say. Logs failures.
void ScheduleGroupMemberRefreshIfDifferent(const std::vector<std::string>& before,
                                           const std::vector<std::string>& now);

}  // namespace zorv
