// What holds for the Unix names and ids of all users and groups, whichever zone they come from.
#pragma once

#include <optional>
#include <string_view>

#include "base/cache/categories.h"
#include "base/object/object.h"

namespace zorv {

// Whether the name of a user or group is on the configured ignore lists. These hold only in the
// daemon. Throws ConfFileException while a list's file cannot be trusted or read.
bool ignoreUnixName(std::string_view name, DSObjectType type);

// The length of the longest login name that is allowed; nothing when longer ones are not refused.
std::optional<size_t> loginNameLimit();

// Turns a user or group that would be root, by name or by id, into "nobody", unless
// "nss.squash.root" is false.
void squashRoot(const ADObject& object);

// Replaces by "_" what would break a line of the passwd or group file: colons, line ends and NULs
// in name, home directory, GECOS and shell. Returns whether nothing had to be changed.
bool attributeSanityCheck(const ADObject& object);

}  // namespace zorv
