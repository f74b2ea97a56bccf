// Bytes as hexadecimal text.
#pragma once

#include <cstdint>
#include <iosfwd>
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
// The number that `hex` shows, as `count` little-endian bytes.
std::string hexToBytesReversed(std::string_view hex, size_t count);
// The little-endian number in the first eight bytes.
uint64_t bytesToInt(std::string_view bytes);

// Upper-case pairs of digits, each followed by a blank or, after every 16, by a line end.
std::string toHexText(std::string_view bytes);

constexpr size_t HEX_DUMP_COLUMNS = 16;
// One line of a dump: the digits of the first 16 bytes, and then those bytes as characters.
std::string hexDumpLine(std::string_view bytes);
// Writes all bytes in such lines, each behind its offset.
void hexDump(std::ostream& out, std::string_view bytes);

// "0a1b" as "\0a\1b", the way bytes stand in an LDAP filter.
std::string hexToLdapEscaped(std::string_view hex);

}  // namespace zorv
