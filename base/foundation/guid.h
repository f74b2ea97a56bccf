// The 16 bytes that name a directory object, in the order in which the directory stores them.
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
    // Reads 32 digits or an extended DN. Throws BadDataException for any other text.
    explicit Guid(std::string_view text);

    // The stored bytes. Throws BadDataException when there are fewer than 16.
    static Guid fromRawString(std::string_view bytes);
    // Reads 32 digits, or the hyphenated form whose first three groups are little-endian numbers.
    // Never fails: what is missing or no digit counts as 0. `isValidGuidStringFormat` tells.
    static Guid fromString(std::string_view text);
    // Reads "<GUID=" + 32 digits + ">", whatever follows. Throws BadDataException otherwise.
    static Guid fromExtendedDN(std::string_view text);

    // Random.
    static Guid generate();
    // The same for the same name everywhere (RFC 4122, version 5).
    static Guid generateByName(const Guid& nameSpace, std::string_view name);

    // Whether the text is 32 digits of either case in groups of 8-4-4-4-12.
    static bool isValidGuidStringFormat(std::string_view text);

    // Reverses the bytes within each of the first three groups of a hyphenated GUID, which turns
    // the Microsoft form into that of RFC 4122 and back. Throws BadDataException when the text is
    // shorter than these groups.
    static std::string swapBytesMSGuid(std::string_view text);

    // 32 lower-case digits.
    std::string toString() const;
    // "33221100-5544-7766-8899-aabbccddeeff" for the bytes 00 11 22 ... ff.
    std::string toRealMSString() const;
    // "<GUID=00112233445566778899aabbccddeeff>"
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

// A list as it is stored: the bytes of its GUIDs, back to back. Reading ignores a rest of fewer
// than 16 bytes.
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
