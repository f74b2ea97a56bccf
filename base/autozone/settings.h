// The configuration that several parts of the automatic zone read. It is read at each use.
#pragma once

#include <cstdint>
#include <string>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"

namespace zorv::autozone {

inline constexpr char AUTO_ZONE_LOG[] = "base.schema.auto";

// For these two, `otherwise` stands in for a missing or empty value; a text without digits is 0.
inline uint32_t unsignedSetting(std::string_view key, uint32_t otherwise) {
    const std::string text = Props().getProperty(key);
    return text.empty() ? otherwise : strToUInt(text);
}

inline int64_t decimalSetting(std::string_view key, int64_t otherwise) {
    const std::string text = Props().getProperty(key);
    return text.empty() ? otherwise : stringToInt64(text);
}

// False on a host that is configured to have no groups of the directory.
inline bool hasGroups() { return Props().getBool(PN::QUORAD_GET_GROUP_MEMBERSHIP, true); }

inline bool hasPrivateGroups() { return Props().getBool(PN::AUTO_SCHEMA_PRIVATE_GROUP, true); }

}  // namespace zorv::autozone
