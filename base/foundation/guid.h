// The globally unique identifier of a directory object: 16 bytes, in the order in which the
// directory stores them.
#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class Guid final {
public:
    static constexpr size_t SIZE = 16;

    constexpr Guid() = default;
    // Parses a text of 32 characters with `fromString`, and any other text with `fromExtendedDN`,
    // which may throw BadDataException.
    explicit Guid(std::string_view text);

    // Takes the first 16 bytes of a binary attribute value. Throws BadDataException when there are
    // fewer.
    static Guid fromRawString(std::string_view bytes);
    // Parses 32 hexadecimal digits, or the hyphenated Microsoft form, whose first three groups are
    // little-endian numbers. Never fails: a missing or invalid digit counts as 0. Check untrusted
    // hyphenated text with `isValidGuidStringFormat` first.
    static Guid fromString(std::string_view text);
    // Parses "<GUID=" + 32 digits + ">" and ignores the rest of the text. Throws BadDataException
    // when the text doesn't begin that way.
    static Guid fromExtendedDN(std::string_view text);

    // A new random GUID.
    static Guid generate();
    // The name-based GUID of RFC 4122 (version 5): the same arguments give the same GUID on every
    // host.
    static Guid generateByName(const Guid& nameSpace, std::string_view name);

    // Whether the text is 32 digits of either case in groups of 8-4-4-4-12.
    static bool isValidGuidStringFormat(std::string_view text);

    // Reverses the bytes within each of the first three groups of a hyphenated GUID, which turns
    // the Microsoft form into that of RFC 4122 and back. Throws BadDataException when the text is
    // shorter than these groups.
    static std::string swapBytesMSGuid(std::string_view text);

    // The bytes in stored order, as 32 lower-case hexadecimal digits.
    std::string toString() const;
    // The hyphenated Microsoft form: "33221100-5544-7766-8899-aabbccddeeff" for the bytes 00 11 22
    // ... ff.
    std::string toRealMSString() const;
    // The form that LDAP accepts in place of a DN: "<GUID=00112233445566778899aabbccddeeff>".
    std::string toDN() const;

    const std::array<uint8_t, SIZE>& value() const { return m_bytes; }
    std::string_view bytes() const {
        return {reinterpret_cast<const char*>(m_bytes.data()), m_bytes.size()};
    }
    bool isNull() const { return *this == Guid(); }

    friend constexpr auto operator<=>(const Guid&, const Guid&) = default;

private:
    std::array<uint8_t, SIZE> m_bytes{};
};

using GuidList = std::vector<Guid>;

// Convert a list from and to its stored form, the bytes of its GUIDs back to back. Reading ignores
// a remainder of fewer than 16 bytes.
GuidList guidListFromBytes(std::string_view bytes);
std::string guidListToBytes(const GuidList& list);
// Appends the GUID unless the list has it already.
void addUnique(GuidList& list, const Guid& guid);

}  // namespace zorv

template <>
struct std::hash<zorv::Guid> {
    size_t operator()(const zorv::Guid& guid) const noexcept {
        return std::hash<std::string_view>()(guid.bytes());
    }
};
