// The one reader of uids and gids. All code that indexes, compares or squashes an id reads it here,
// so that no text is uid 0 in one place and another id elsewhere.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// Reads a decimal number that fits 32 bits; blanks around it and leading zeros are allowed. The
// directory's integers are signed, so -2147483648 to -2 stand for the ids with the same 32 bits.
// Anything else gives nothing, and so does the value that system calls take for "no id" (-1 or
// 4294967295).
std::optional<uint32_t> parseUnixId(std::string_view text);

// The first value of `attribute` as `parseUnixId` reads it; nothing when there is no value.
std::optional<uint32_t> getUnixId(const ADObject& object, std::string_view attribute);

}  // namespace zorv
