// Variables in the home directory, GECOS field and shell of a hierarchical zone's users.
//
// "%{u:mail}" is an attribute of the user. "%{name}" is the first of these that is not empty: the
// setting `nss.runtime.var.name`, the zones' entry "%name" from the nearest zone to the farthest,
// the setting `nss.runtime.defaultvalue.var.name`, and the built-in "user", "host" and "pgroup".
//
// All functions throw NotFoundException for a variable that has no value, and what the directory
// throws when it can't be asked for one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// As a primary gid in a hierarchical zone, this stands for the private group of the user.
inline constexpr uint32_t PRIVATE_GROUP_GID = 0x80000000;

// Expands the profile of a directory user or local user in place. Does nothing for other objects,
// and in a zone that isn't hierarchical.
void expandUserProfile(const ADObject& user, CacheOps ops);

// `text` with its variables replaced. What a variable brings in is not expanded again.
std::string doExpansion(const ADObject& user, std::string_view text, CacheOps ops);

// The value of "%{name}".
std::string expandProfileVariable(const ADObject& user, const std::string& name, CacheOps ops);

}  // namespace zorv
