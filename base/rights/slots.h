// What this folder asks of the managed local accounts.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/foundation/slot.h"

namespace zorv::sam {

// The names of a user's groups in /etc/group: the one with the gid and those that list the user.
// Throws when they can't be read, and so does the default.
Slot<std::set<std::string>(std::string_view user, std::string_view gid)>& localGroupsOfSlot();

enum class LoadCause {
    // A question found no cache and built one. Only the always-permitted logins are written anew.
    missingCache,
    // `loadSamAndReload`, without and with `reloadFromAD`.
    reload,
    reloadFromAD,
};

// Called when a load is over, outside its gate. The default does nothing.
Slot<void(LoadCause)>& rightsLoadedSlot();

}  // namespace zorv::sam
