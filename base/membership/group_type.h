// The values of a group's "groupType".
#pragma once

#include <cstdint>

#include "base/foundation/config_keys.h"
#include "base/object/object.h"

namespace zorv {

inline constexpr uint32_t GROUP_TYPE_GLOBAL = 0x2;
inline constexpr uint32_t GROUP_TYPE_DOMAIN_LOCAL = 0x4;
inline constexpr uint32_t GROUP_TYPE_UNIVERSAL = 0x8;
// A group without this bit is a distribution list, which grants nothing.
inline constexpr uint32_t GROUP_TYPE_SECURITY = 0x80000000;

// Returns the group's "groupType", or 0 when the object lacks it.
inline uint32_t groupTypeOf(const ADObject& group) {
    return static_cast<uint32_t>(group.getInt(PN::AD_GROUPTYPE, 0));
}

inline bool isDistributionGroup(const ADObject& group) {
    return group.hasValue(PN::AD_GROUPTYPE) && !(groupTypeOf(group) & GROUP_TYPE_SECURITY);
}

}  // namespace zorv
