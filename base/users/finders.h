// What the finders of users and of groups share.
#pragma once

#include <functional>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/directory/bindings.h"
#include "base/object/object.h"
#include "base/zones/hierarchy.h"

namespace zorv {

// False for a name that no zone can give, since it would break a line of the passwd file.
bool canBeUnixName(std::string_view name);

// Null for a domain that isn't known.
BindingPtr bindingOf(std::string_view domain);

// All levels of the zone hierarchy, or those at hand when `ops` keep to the cache.
ZoneHierarchyPtr zonesToAsk(CacheOps ops);

// Whether the schema of the joined zone has Unix users and groups at all.
bool zoneHasUnixObjects();

// Stores and returns the negative entry that says that no object of the category has this value.
// Returns null when `ops` forbid that, or when not all zones were asked. `domain` is the joined
// one when empty.
ADObject rememberMiss(std::string_view category, std::string_view attribute, std::string_view value,
                      CacheOps ops, std::string_view domain = {});

// The same for a Unix name or id. Throws while a zone that may have it is missing, unless `ops`
// keep to the cache.
ADObject rememberUnixMiss(std::string_view category, std::string_view attribute,
                          std::string_view value, CacheOps ops);

// What `first` finds, or else what `second` answers. When `first` can't reach the directory and
// `ops` allow the cache, `second` may still find the object there; if not, the failure is thrown.
ADObject findEither(const std::function<ADObject()>& first, const std::function<ADObject()>& second,
                    CacheOps ops);

}  // namespace zorv
