#include "base/foundation/hex.h"

#include <algorithm>

#include "base/foundation/text.h"

namespace zorv {

namespace {

std::string digitsOf(std::string_view bytes, const char* digits) {
    std::string hex;
    hex.reserve(2 * bytes.size());
    for (const unsigned char byte : bytes) {
        hex += digits[byte >> 4];
        hex += digits[byte & 15];
    }
    return hex;
}

}  // namespace

bool isHex(std::string_view text) {
    return text.size() % 2 == 0 &&
           std::ranges::all_of(text, [](char c) { return hexDigitValue(c) >= 0; });
}

std::string toHex(std::string_view bytes) { return digitsOf(bytes, "0123456789abcdef"); }

std::string printableOrHex(std::string_view text) {
    return isPrintable(text) ? std::string(text) : toHex(text);
}

std::string bytesToHex(std::string_view bytes) { return digitsOf(bytes, "0123456789ABCDEF"); }

std::string bytesToHexReversed(std::string_view bytes) {
    return bytesToHex(std::string(bytes.rbegin(), bytes.rend()));
}

std::string hexToBytes(std::string_view hex) {
    const auto digit = [&](size_t i) {
        return i < hex.size() ? std::max(hexDigitValue(hex[i]), 0) : 0;
    };
    std::string bytes;
    bytes.reserve((hex.size() + 1) / 2);
    for (size_t i = 0; i < hex.size(); i += 2)
        bytes += static_cast<char>(digit(i) << 4 | digit(i + 1));
    return bytes;
}

std::string hexToLdapEscaped(std::string_view hex) {
    std::string escaped;
    for (size_t i = 0; i < hex.size(); i += 2) {
        escaped += '\\';
        escaped += hex.substr(i, 2);
    }
    return escaped;
}

}  // namespace zorv
