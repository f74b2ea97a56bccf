// Helpers for text, which is UTF-8 in `std::string`. Whatever the locale, only ASCII letters have
// upper and lower case here. For decimal numbers use `std::to_string`; the character classes are in
// safe/text.h.
#pragma once

#include <charconv>
#include <concepts>
#include <cstdarg>
#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Formats like `sprintf`, into a string of any length.
std::string VS(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Like `VS`, with a `va_list`.
std::string formatList(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

enum class Case { exact, ignored };

std::string upper(std::string_view text);
std::string lower(std::string_view text);
std::u16string upperWide(std::u16string_view text);
std::u16string lowerWide(std::u16string_view text);

// The text without the white space (blank, \t, \n, \r, \v, \f) at both of its ends.
std::string trim(std::string_view text);

bool equalNoCase(std::string_view a, std::string_view b);
bool startsWith(std::string_view text, std::string_view prefix, Case match);
// Whether the text is longer than `suffix` and ends with it.
bool endsWith(std::string_view text, std::string_view suffix, Case match);
bool containsNoCase(std::string_view text, std::string_view part);

// Orders the keys of maps without regard to case.
struct StringCaseLessThan {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

template <class List>
bool listContains(const List& list, std::string_view value, Case match) {
    for (const auto& item : list)
        if (match == Case::exact ? item == value : equalNoCase(item, value)) return true;
    return false;
}

// Whether any of the shell wildcard patterns (see fnmatch(3)) matches the text.
bool matchesAnyPattern(const std::vector<std::string>& patterns, std::string_view text, Case match);

// Splits the text at each character of `delimiters`, and drops empty pieces.
std::vector<std::string> tokenize(std::string_view text, std::string_view delimiters);
// Like `tokenize`, but these keep empty pieces: n delimiters give n + 1 pieces.
std::vector<std::string> splitAny(std::string_view text, std::string_view delimiters);
std::vector<std::string> splitChar(std::string_view text, char delimiter);
// Splits the text at each delimiter that doesn't follow a backslash. An escaped delimiter stays in
// its piece, with the backslash.
std::vector<std::string> splitEscaped(std::string_view text, std::string_view delimiters,
                                      bool keepEmpty);

// The text before the first `separator`; the whole text when there is no separator.
std::string substringBefore(std::string_view text, std::string_view separator);
// Appends `separator` and `tail` unless the text contains the separator already, for example "@"
// and a realm to a user name.
std::string appendIfMissing(std::string_view text, std::string_view separator,
                            std::string_view tail);

template <class List>
std::string joinStrings(const List& list, std::string_view separator) {
    std::string joined;
    bool first = true;
    for (const auto& item : list) {
        if (!first) joined += separator;
        joined += item;
        first = false;
    }
    return joined;
}

template <class List>
std::string joinComma(const List& list) {
    return joinStrings(list, ", ");
}

// Joins at most `limit` texts or numbers with commas, for a message. A longer list ends with
// ",...<truncated>".
template <class List>
std::string joinLimited(const List& list, size_t limit) {
    std::string joined;
    size_t count = 0;
    for (const auto& item : list) {
        if (count++ == limit) return joined + ",...<truncated>";
        if (!joined.empty()) joined += ", ";
        if constexpr (std::integral<typename List::value_type>)
            joined += std::to_string(item);
        else
            joined += item;
    }
    return joined;
}

// Parses the whole text as a number. Returns nothing when the text holds anything else or the
// number doesn't fit. Use this for untrusted input.
template <std::integral Number>
std::optional<Number> parseNumber(std::string_view text, int base = 10) {
    Number number{};
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number, base);
    if (error != std::errc() || stop != end) return std::nullopt;
    return number;
}

// Parses the number at the start of the text, and returns its low 32 bits; 0 when there is no
// number. The number is hexadecimal after "0x", and octal after another leading zero.
uint32_t strToUInt(std::string_view text);
// Parses the decimal number at the start of the text; 0 when there is no number.
int64_t stringToInt64(std::string_view text);

// Format a number in base 16 (with lower-case digits) or 8; any other `base` means 10. In base 16
// and 8 a negative number appears as its two's complement.
std::string intToString(int number, int base = 10);
std::string uintToString(unsigned number, int base = 10);
std::string uint64ToString(uint64_t number, int base = 10);
// "true" or "false".
std::string boolToString(bool value);

// Formats a time in the local time zone, as in "Thu Jan  1 00:00:00 1970".
std::string timeToString(time_t time);

// Whether all characters are printable ASCII.
bool isPrintable(std::string_view text);

// Makes the text safe to show or store on one line. "$", backslashes and the blanks at both ends
// get a backslash; unprintable characters become "\n", "\t", "\f", "\r" or "\0x1b".
std::string escapeSpecialChars(std::string_view text);

// Whether the text is an Ethernet address: six hexadecimal numbers up to ff with colons between
// them, such as "0:1B:63:84:45:e6".
bool isValidEtherAddress(std::string_view text);

}  // namespace zorv
