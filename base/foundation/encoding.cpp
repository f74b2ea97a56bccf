#include "base/foundation/encoding.h"

#include <cstdint>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"

namespace zorv {

namespace {

constexpr char32_t FIRST_PAIRED = 0x10000;
constexpr char32_t LAST_CHARACTER = 0x10FFFF;

constexpr bool isHighSurrogate(char32_t unit) { return unit >> 10 == 0xD800 >> 10; }
constexpr bool isLowSurrogate(char32_t unit) { return unit >> 10 == 0xDC00 >> 10; }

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
        isHighSurrogate(character) || isLowSurrogate(character))
        refuse("UTF-8", start);
    return character;
}

char32_t takeCharacter(std::u16string_view text, size_t& position) {
    const char32_t unit = text[position++];
    if (!isHighSurrogate(unit) && !isLowSurrogate(unit)) return unit;
    if (isLowSurrogate(unit) || position == text.size() || !isLowSurrogate(text[position]))
        refuse("UTF-16", position - 1);
    return FIRST_PAIRED + ((unit & 0x3FF) << 10 | (text[position++] & 0x3FF));
}

void append(std::u16string& text, char32_t character) {
    if (character < FIRST_PAIRED) {
        text += static_cast<char16_t>(character);
    } else {
        text += static_cast<char16_t>(0xD800 | (character - FIRST_PAIRED) >> 10);
        text += static_cast<char16_t>(0xDC00 | (character & 0x3FF));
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

template <class To, class From>
To convert(From text) {
    To converted;
    converted.reserve(text.size());
    for (size_t position = 0; position < text.size();)
        append(converted, takeCharacter(text, position));
    return converted;
}

}  // namespace

std::u16string utf8ToUtf16(std::string_view text) { return convert<std::u16string>(text); }

std::string utf16ToUtf8(std::u16string_view text) { return convert<std::string>(text); }

std::string utf8ToUtf16Buffer(std::string_view text, std::endian order) {
    const std::u16string units = utf8ToUtf16(text);
    std::string bytes(2 * units.size(), '\0');
    for (size_t i = 0; i < units.size(); ++i)
        (order == std::endian::big ? writeUint16BE : writeUint16LE)(&bytes[2 * i], units[i]);
    return bytes;
}

std::string utf16BufferToUtf8(std::string_view bytes, std::endian order) {
    if (bytes.size() % 2 != 0) refuse("UTF-16", bytes.size() / 2);
    std::u16string units(bytes.size() / 2, u'\0');
    for (size_t i = 0; i < units.size(); ++i)
        units[i] = (order == std::endian::big ? readUint16BE : readUint16LE)(&bytes[2 * i]);
    return utf16ToUtf8(units);
}

}  // namespace zorv
