// Bytes as hexadecimal text.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// 0 to 15, or -1 for a character that is no digit.
constexpr int hexDigitValue(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

// Whether there are digits only, in pairs.
bool isHex(std::string_view text);

// Lower-case digits.
std::string toHex(std::string_view bytes);
// The text itself when all of it is printable ASCII.
std::string printableOrHex(std::string_view text);

// Upper-case digits; the reversed form begins with the last byte, as little-endian numbers are
// read.
std::string bytesToHex(std::string_view bytes);
std::string bytesToHexReversed(std::string_view bytes);

// The bytes of a text in either case. Never fails: what is missing or no digit counts as 0.
std::string hexToBytes(std::string_view hex);

// "0a1b" as "\0a\1b", the way bytes stand in an LDAP filter.
std::string hexToLdapEscaped(std::string_view hex);

}  // namespace zorv
