// UTF-8, which the tree handles, and UTF-16, which Windows speaks. Their functions throw
// BadDataException for malformed text, half surrogate pairs included.
#pragma once

#include <bit>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

std::u16string utf8ToUtf16(std::string_view text);
std::string utf16ToUtf8(std::u16string_view text);

// The same with the UTF-16 text as it stands in messages, two bytes a unit.
std::string utf8ToUtf16Buffer(std::string_view text, std::endian order = std::endian::little);
Shredder utf8ToUtf16Buffer(const Shredder& secret, std::endian order = std::endian::little);
std::string utf16BufferToUtf8(std::string_view bytes, std::endian order = std::endian::little);

// Bytes as text of the alphabet in RFC 4648, on one line.
std::string Base64Encode(std::string_view bytes);

}  // namespace zorv
