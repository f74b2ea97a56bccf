// Tells whether role-based authorization is on, and which kind of zone's rules apply.
#pragma once

#include <optional>

#include "base/rights/answers.h"

namespace zorv::sam {

// Whether the "enabled" flag of a classic store may be up to a minute old, as for queries, or must
// be read again, as for loads.
enum class StoreFlag { remembered, current };

// Returns the style of the joined zone, or nothing when authorization is off. Throws as `Enabled`
// does.
std::optional<ZoneStyle> enabledZoneStyle(StoreFlag flag = StoreFlag::remembered);

// Returns whether the joined classic zone has a store that is switched on. While the directory is
// unreachable it returns its last answer, and throws if it has none.
bool IsStoreEnabled(StoreFlag flag);

}  // namespace zorv::sam
