// Conversions between UTF-8, which this code uses, and UTF-16, which Windows protocols use. They
// throw BadDataException for malformed text, which includes an unpaired surrogate.
#pragma once

#include <bit>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

std::u16string utf8ToUtf16(std::string_view text);
std::string utf16ToUtf8(std::u16string_view text);

// The same conversions for UTF-16 as it stands in messages: two bytes per unit, in the byte order
// `order`.
std::string utf8ToUtf16Buffer(std::string_view text, std::endian order = std::endian::little);
Shredder utf8ToUtf16Buffer(const Shredder& secret, std::endian order = std::endian::little);
std::string utf16BufferToUtf8(std::string_view bytes, std::endian order = std::endian::little);

// Encodes bytes as base64 (RFC 4648), without line breaks.
std::string Base64Encode(std::string_view bytes);

}  // namespace zorv
