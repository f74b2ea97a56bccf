// Whether role-based authorization is on, and by the rules of which kind of zone.
#pragma once

#include <optional>

#include "base/rights/answers.h"

namespace zorv::sam {

// A question takes the flag of a classic store as it was read within the last minute; a load
// reads it anew.
enum class StoreFlag { remembered, current };

// The style of the joined zone; nothing when authorization is off. Throws as `Enabled` does.
std::optional<ZoneStyle> enabledZoneStyle(StoreFlag flag = StoreFlag::remembered);

// Whether the joined classic zone has a store that is switched on. While the directory is out of
// reach the last answer stands; throws when there is none.
bool IsStoreEnabled(StoreFlag flag);

}  // namespace zorv::sam
