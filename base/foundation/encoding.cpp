#include "base/foundation/encoding.h"

#include <openssl/evp.h>
#include <string.h>

#include <cstdint>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"

namespace zorv {

namespace {

constexpr char32_t FIRST_PAIRED = 0x10000;
constexpr char32_t LAST_CHARACTER = 0x10FFFF;

constexpr bool isHighSurrogate(char32_t unit) { return unit >> 10 == 0xD800 >> 10; }
constexpr bool isLowSurrogate(char32_t unit) { return unit >> 10 == 0xDC00 >> 10; }
constexpr bool isSurrogate(char32_t unit) { return isHighSurrogate(unit) || isLowSurrogate(unit); }

[[noreturn]] void refuse(const char* encoding, size_t position) {
    throw BadDataException(
        "Malformed " + std::string(encoding) + " text at position " + std::to_string(position), 0);
}

// Takes the character at `position` and moves behind it.
char32_t takeCharacter(std::string_view text, size_t& position) {
    const size_t start = position;
    const auto lead = static_cast<uint8_t>(text[position++]);
    if (lead < 0x80) return lead;

    const size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    // What a shorter form could hold is no character of this length.
    constexpr char32_t FIRST_OF_LENGTH[] = {0x80, 0x800, FIRST_PAIRED};
    if (lead < 0xC0 || lead >= 0xF8 || text.size() - start < length) refuse("UTF-8", start);
    char32_t character = lead & (0x7F >> length);
    for (; position < start + length; ++position) {
        const auto next = static_cast<uint8_t>(text[position]);
        if ((next & 0xC0) != 0x80) refuse("UTF-8", start);
        character = character << 6 | (next & 0x3F);
    }
    if (character < FIRST_OF_LENGTH[length - 2] || character > LAST_CHARACTER ||
        isSurrogate(character))
        refuse("UTF-8", start);
    return character;
}

// Hands on one unit after the other, so that a secret leaves no copies behind.
template <class Put>
void forEachUnit(std::string_view text, Put put) {
    for (size_t position = 0; position < text.size();) {
        const char32_t character = takeCharacter(text, position);
        if (character < FIRST_PAIRED) {
            put(static_cast<char16_t>(character));
        } else {
            put(static_cast<char16_t>(0xD800 | (character - FIRST_PAIRED) >> 10));
            put(static_cast<char16_t>(0xDC00 | (character & 0x3FF)));
        }
    }
}

void append(std::string& text, char32_t character) {
    const auto following = [&](int shift) {
        text += static_cast<char>(0x80 | (character >> shift & 0x3F));
    };
    if (character < 0x80) {
        text += static_cast<char>(character);
    } else if (character < 0x800) {
        text += static_cast<char>(0xC0 | character >> 6);
    } else if (character < FIRST_PAIRED) {
        text += static_cast<char>(0xE0 | character >> 12);
        following(6);
    } else {
        text += static_cast<char>(0xF0 | character >> 18);
        following(12);
        following(6);
    }
    if (character >= 0x80) following(0);
}

template <class UnitAt>
std::string fromUnits(size_t count, UnitAt unitAt) {
    std::string text;
    text.reserve(count);
    for (size_t i = 0; i < count; ++i) {
        char32_t character = unitAt(i);
        if (isHighSurrogate(character) && i + 1 < count && isLowSurrogate(unitAt(i + 1)))
            character = FIRST_PAIRED + ((character & 0x3FF) << 10 | (unitAt(++i) & 0x3FF));
        if (isSurrogate(character)) refuse("UTF-16", i);
        append(text, character);
    }
    return text;
}

}  // namespace

std::u16string utf8ToUtf16(std::string_view text) {
    std::u16string units;
    units.reserve(text.size());
    forEachUnit(text, [&](char16_t unit) { units += unit; });
    return units;
}

std::string utf16ToUtf8(std::u16string_view text) {
    return fromUnits(text.size(), [&](size_t i) { return text[i]; });
}

std::string utf8ToUtf16Buffer(std::string_view text, std::endian order) {
    const auto write = order == std::endian::big ? writeUint16BE : writeUint16LE;
    std::string bytes(2 * text.size(), '\0');
    size_t size = 0;
    forEachUnit(text, [&](char16_t unit) {
        write(&bytes[size], unit);
        size += 2;
    });
    bytes.resize(size);
    return bytes;
}

Shredder utf8ToUtf16Buffer(const Shredder& secret, std::endian order) {
    std::string bytes = utf8ToUtf16Buffer(secret.view(), order);
    Shredder converted(bytes);
    explicit_bzero(bytes.data(), bytes.size());
    return converted;
}

std::string utf16BufferToUtf8(std::string_view bytes, std::endian order) {
    const auto read = order == std::endian::big ? readUint16BE : readUint16LE;
    if (bytes.size() % 2 != 0) refuse("UTF-16", bytes.size() / 2);
    return fromUnits(bytes.size() / 2, [&](size_t i) { return read(&bytes[2 * i]); });
}

std::string Base64Encode(std::string_view bytes) {
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    // Writes a zero behind the text too, where a string has one.
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                    reinterpret_cast<const unsigned char*>(bytes.data()),
                    static_cast<int>(bytes.size()));
    return text;
}

}  // namespace zorv
