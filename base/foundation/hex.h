// Conversions between bytes and hexadecimal text.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

namespace zorv {

// The value of a hexadecimal digit, 0 to 15; -1 for any other character.
constexpr int hexDigitValue(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

// Whether the text consists of an even number of hexadecimal digits. The empty text does.
bool isHex(std::string_view text);

// The bytes as lower-case hexadecimal digits.
std::string toHex(std::string_view bytes);
// The text itself when all of it is printable ASCII, else `toHex` of it.
std::string printableOrHex(std::string_view text);

// The bytes as upper-case hexadecimal digits. The reversed form begins with the last byte, and so
// shows the value of a little-endian number.
std::string bytesToHex(std::string_view bytes);
std::string bytesToHexReversed(std::string_view bytes);

// Parses hexadecimal digits of either case. Never fails: a missing or invalid digit counts as 0.
std::string hexToBytes(std::string_view hex);
// Parses `hex` as one number, and returns that number as `count` little-endian bytes.
std::string hexToBytesReversed(std::string_view hex, size_t count);
// Reads the first eight bytes, or as many as there are, as a little-endian number.
uint64_t bytesToInt(std::string_view bytes);

// The bytes as pairs of upper-case digits, each followed by a blank. A newline replaces the blank
// after the first 17 bytes, and then after every 16.
std::string toHexText(std::string_view bytes);

constexpr size_t HEX_DUMP_COLUMNS = 16;
// One line of a hex dump: the first 16 bytes as digits, and then as characters.
std::string hexDumpLine(std::string_view bytes);
// Writes a hex dump of all the bytes; each line begins with its offset.
void hexDump(std::ostream& out, std::string_view bytes);

// Turns "0a1b" into "\0a\1b", the form that binary values have in an LDAP filter.
std::string hexToLdapEscaped(std::string_view hex);

}  // namespace zorv
