// The calls from this folder into base/accounts.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/foundation/slot.h"

namespace zorv::sam {

// Returns the names of a user's local groups: the group with `gid`, and the groups that list
// `user`. Throws when the account files can't be read, and until base/accounts fills the slot.
Slot<std::set<std::string>(std::string_view user, std::string_view gid)>& localGroupsOfSlot();

enum class LoadCause {
    // A query found no cache and built one. Only the always-permitted logins are written again.
    missingCache,
    // `loadSamAndReload` ran, without or with the option `reloadFromAD`.
    reload,
    reloadFromAD,
};

// Called after each load, when the build lock has been released. The default does nothing.
Slot<void(LoadCause)>& rightsLoadedSlot();

}  // namespace zorv::sam
