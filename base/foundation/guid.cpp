#include "base/foundation/guid.h"

#include <uuid/uuid.h>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"

namespace zorv {

namespace {

constexpr std::string_view EXTENDED_PREFIX = "<GUID=";
constexpr size_t DIGITS = 2 * Guid::SIZE;

// The stored position of each byte of the hyphenated form.
constexpr size_t HYPHENATED_ORDER[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

constexpr bool isHyphenPosition(size_t i) { return i == 8 || i == 13 || i == 18 || i == 23; }

}  // namespace

Guid::Guid(std::string_view text)
    : Guid(text.size() == DIGITS ? fromString(text) : fromExtendedDN(text)) {}

Guid Guid::fromRawString(std::string_view bytes) {
    if (bytes.size() < SIZE)
        throw BadDataException("GUID of " + std::to_string(bytes.size()) + " bytes", 0);
    Guid guid;
    std::copy_n(bytes.begin(), SIZE, guid.m_bytes.begin());
    return guid;
}

Guid Guid::fromString(std::string_view text) {
    std::string digits(text);
    const bool hyphenated = std::erase(digits, '-') > 0;
    digits.resize(DIGITS, '0');
    const std::string bytes = hexToBytes(digits);
    Guid guid;
    for (size_t i = 0; i < SIZE; ++i)
        guid.m_bytes[hyphenated ? HYPHENATED_ORDER[i] : i] = static_cast<uint8_t>(bytes[i]);
    return guid;
}

Guid Guid::fromExtendedDN(std::string_view text) {
    const size_t end = EXTENDED_PREFIX.size() + DIGITS;
    if (!text.starts_with(EXTENDED_PREFIX) || text.size() <= end || text[end] != '>' ||
        !isHex(text.substr(EXTENDED_PREFIX.size(), DIGITS)))
        throw BadDataException(std::string(text) + " not extended DN", 0);
    return fromString(text.substr(EXTENDED_PREFIX.size(), DIGITS));
}

Guid Guid::generate() {
    Guid guid;
    uuid_generate(guid.m_bytes.data());
    return guid;
}

Guid Guid::generateByName(const Guid& nameSpace, std::string_view name) {
    Guid guid;
    uuid_generate_sha1(guid.m_bytes.data(), nameSpace.m_bytes.data(), name.data(), name.size());
    return guid;
}

bool Guid::isValidGuidStringFormat(std::string_view text) {
    if (text.size() != 36) return false;
    for (size_t i = 0; i < text.size(); ++i)
        if (isHyphenPosition(i) ? text[i] != '-' : hexDigitValue(text[i]) < 0) return false;
    return true;
}

std::string Guid::swapBytesMSGuid(std::string_view text) {
    // Where the digits of the first eight bytes stand in the hyphenated form.
    constexpr size_t POSITIONS[] = {0, 2, 4, 6, 9, 11, 14, 16};
    if (text.size() < POSITIONS[std::size(POSITIONS) - 1] + 2)
        throw BadDataException(std::string(text) + " is too short for a GUID", 0);
    std::string swapped(text);
    for (size_t i = 0; i < std::size(POSITIONS); ++i)
        swapped.replace(POSITIONS[i], 2, text.substr(POSITIONS[HYPHENATED_ORDER[i]], 2));
    return swapped;
}

std::string Guid::toString() const { return toHex(bytes()); }

std::string Guid::toRealMSString() const {
    std::string ordered;
    for (const size_t position : HYPHENATED_ORDER) ordered += static_cast<char>(m_bytes[position]);
    std::string text = toHex(ordered);
    for (const size_t position : {8, 13, 18, 23}) text.insert(position, 1, '-');
    return text;
}

std::string Guid::toDN() const { return std::string(EXTENDED_PREFIX) + toString() + ">"; }

GuidList guidListFromBytes(std::string_view bytes) {
    GuidList list;
    list.reserve(bytes.size() / Guid::SIZE);
    for (; bytes.size() >= Guid::SIZE; bytes.remove_prefix(Guid::SIZE))
        list.push_back(Guid::fromRawString(bytes));
    return list;
}

std::string guidListToBytes(const GuidList& list) {
    std::string bytes;
    bytes.reserve(list.size() * Guid::SIZE);
    for (const Guid& guid : list) bytes += guid.bytes();
    return bytes;
}

void addUnique(GuidList& list, const Guid& guid) {
    if (std::ranges::find(list, guid) == list.end()) list.push_back(guid);
}

}  // namespace zorv
