// Expands the variables in the home directory, GECOS field and shell of a hierarchical zone's
// users.
//
// "%{u:mail}" stands for an attribute of the user. "%{name}" stands for the first of these values
// that is not empty: the setting `nss.runtime.var.name`, the entry "%name" of the zones from the
// nearest to the farthest, the setting `nss.runtime.defaultvalue.var.name`, and the built-in
// variables "user", "host" and "pgroup".
//
// All functions throw NotFoundException for a variable that has no value, and pass on the
// directory's exception when a value can't be looked up.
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

// Returns `text` with its variables replaced. The inserted values are not expanded again.
std::string doExpansion(const ADObject& user, std::string_view text, CacheOps ops);

// Returns the value of "%{name}".
std::string expandProfileVariable(const ADObject& user, const std::string& name, CacheOps ops);

}  // namespace zorv
