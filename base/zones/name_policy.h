// The rules for the Unix names and ids of all users and groups, whichever zone they come from.
#pragma once

#include <optional>
#include <string_view>

#include "base/cache/categories.h"
#include "base/object/object.h"

namespace zorv {

// Returns whether the name of a user or group is on one of the configured ignore lists. The lists
// apply only in the daemon. Throws ConfFileException while a list's file cannot be trusted or read.
bool ignoreUnixName(std::string_view name, DSObjectType type);

// Returns the greatest allowed length of a login name, or nothing when
// "quorad.user.name.max.exceed.disallow" is false.
std::optional<size_t> loginNameLimit();

// Turns a user or group that would be root, by name or by id, into "nobody", unless
// "nss.squash.root" is false.
void squashRoot(const ADObject& object);

// Replaces colons, line ends and NULs in the Unix name, home directory, GECOS and shell by "_",
// since they would break a line of the passwd or group file. Returns true when nothing was
// replaced.
bool attributeSanityCheck(const ADObject& object);

}  // namespace zorv
