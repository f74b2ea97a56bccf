// The zone that this host is in: what its settings say, and what its computer object says.
#pragma once

#include <string>

namespace zorv {

// Reads the setting "zone", converts it when it is in an older form, and tells the joined zone's
// schema. Empty when the host has no zone that can be used.
std::string loadOwnZone();

// Records the computer's GUID and the domain's SID. When the directory has the host in another zone
// than its settings, follows it there and returns true; the caches must then be flushed. Throws
// only when no controller answers.
bool searchAndStoreGUID();

}  // namespace zorv
