// Helpers that the user finders and the group finders share.
#pragma once

#include <functional>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/directory/bindings.h"
#include "base/object/object.h"
#include "base/zones/hierarchy.h"

namespace zorv {

// Returns false for a name that is empty or longer than any name in a directory.
bool canBeName(std::string_view name);
// Returns false for such a name, and for one that would break a line of the passwd file.
bool canBeUnixName(std::string_view name);

// Returns the binding for a domain, or null when the domain is unknown.
BindingPtr bindingOf(std::string_view domain);

// Returns the zone hierarchy, and loads it first unless `ops` has `cacheOnly`.
ZoneHierarchyPtr zonesToAsk(CacheOps ops);

// Returns whether the schema of the joined zone supports Unix users and groups.
bool zoneHasUnixObjects();

// Stores and returns a negative entry, which says that no object of `category` has this attribute
// value. Returns null and stores nothing when `ops` forbids it or the zone hierarchy is incomplete.
// An empty `domain` means the joined domain.
ADObject rememberMiss(std::string_view category, std::string_view attribute, std::string_view value,
                      CacheOps ops, std::string_view domain = {});

// Removes the negative entry under `key`, if there is one. To be called when the directory has the
// object after all: the object may be indexed by other names than the one that was asked for, and
// the entry would hide it in an outage.
void forgetMiss(const Guid& key);

// Like `rememberMiss`, for a Unix name or id. Unless `ops` has `cacheOnly`, it throws while a zone
// of the hierarchy can't be read, since that zone may have the name or id.
ADObject rememberUnixMiss(std::string_view category, std::string_view attribute,
                          std::string_view value, CacheOps ops);

// Returns the object that `first` finds, or else the result of `second`. When `first` can't reach
// the directory and `ops` has `read`, `second` is still tried; if it finds nothing either, the
// exception of `first` is rethrown.
ADObject findEither(const std::function<ADObject()>& first, const std::function<ADObject()>& second,
                    CacheOps ops);

}  // namespace zorv
