#include "base/foundation/hex.h"

#include <algorithm>
#include <ostream>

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

std::string hexToBytesReversed(std::string_view hex, size_t count) {
    std::string bytes = hexToBytes(std::string(hex.size() % 2, '0').append(hex));
    std::ranges::reverse(bytes);
    bytes.resize(count);
    return bytes;
}

uint64_t bytesToInt(std::string_view bytes) {
    uint64_t number = 0;
    for (size_t i = bytes.size(); i > 0; --i)
        number = number << 8 | static_cast<uint8_t>(bytes[i - 1]);
    return number;
}

std::string toHexText(std::string_view bytes) {
    std::string text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        text += bytesToHex(bytes.substr(i, 1));
        text += i > 0 && i % HEX_DUMP_COLUMNS == 0 ? '\n' : ' ';
    }
    return text;
}

std::string hexDumpLine(std::string_view bytes) {
    constexpr size_t TEXT_COLUMN = 50;
    bytes = bytes.substr(0, HEX_DUMP_COLUMNS);
    std::string line;
    for (const char& byte : bytes) line += toHex({&byte, 1}) + ' ';
    line.resize(TEXT_COLUMN, ' ');
    for (const unsigned char byte : bytes)
        line += byte >= 0x20 && byte < 0x80 ? static_cast<char>(byte) : '.';
    return line + ' ';
}

void hexDump(std::ostream& out, std::string_view bytes) {
    if (bytes.empty()) out << '\n';
    for (size_t start = 0; start < bytes.size(); start += HEX_DUMP_COLUMNS)
        out << VS("\t %08zx   ", start) << hexDumpLine(bytes.substr(start)) << '\n';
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
