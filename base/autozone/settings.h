// The configuration keys that several files of the automatic zone read. They are read at each use,
// so a reload takes effect at once.
#pragma once

#include <cstdint>
#include <string>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"

namespace zorv::autozone {

inline constexpr char AUTO_ZONE_LOG[] = "base.schema.auto";

// These two read a number. A missing or empty value gives `otherwise`, and a text without digits
// gives 0.
inline uint32_t unsignedSetting(std::string_view key, uint32_t otherwise) {
    const std::string text = Props().getProperty(key);
    return text.empty() ? otherwise : strToUInt(text);
}

inline int64_t decimalSetting(std::string_view key, int64_t otherwise) {
    const std::string text = Props().getProperty(key);
    return text.empty() ? otherwise : stringToInt64(text);
}

// Returns false when `quorad.get.group.membership` hides all directory groups on this host.
inline bool hasGroups() {
    return Props().getBool(PN::QUORAD_GET_GROUP_MEMBERSHIP, defaults::QUORAD_GET_GROUP_MEMBERSHIP);
}

inline bool hasPrivateGroups() { return Props().getBool(PN::AUTO_SCHEMA_PRIVATE_GROUP, true); }

}  // namespace zorv::autozone
