// Text as the whole tree handles it: UTF-8 in `std::string`. Only ASCII letters have a case here,
// in every locale. Decimal text of a number is `std::to_string`; characters are classed in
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

// Printf-style text of any length.
std::string VS(const char* format, ...) __attribute__((format(printf, 1, 2)));
// The same for functions that take such arguments themselves.
std::string formatList(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

enum class Case { exact, ignored };

std::string upper(std::string_view text);
std::string lower(std::string_view text);
std::u16string upperWide(std::u16string_view text);
std::u16string lowerWide(std::u16string_view text);

// Without blanks, tabs, line ends, vertical tabs and form feeds at both ends.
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

// Whether a shell pattern of the list matches the text.
bool matchesAnyPattern(const std::vector<std::string>& patterns, std::string_view text, Case match);

// The pieces between delimiters, without empty ones.
std::vector<std::string> tokenize(std::string_view text, std::string_view delimiters);
// The same with the empty ones: n delimiters give n + 1 pieces.
std::vector<std::string> splitAny(std::string_view text, std::string_view delimiters);
std::vector<std::string> splitChar(std::string_view text, char delimiter);
// A delimiter right behind a backslash doesn't split; both stay in the piece.
std::vector<std::string> splitEscaped(std::string_view text, std::string_view delimiters,
                                      bool keepEmpty);

// The whole text when there is no separator in it.
std::string substringBefore(std::string_view text, std::string_view separator);
// Appends `separator` and `tail` unless the text contains the separator, as a realm to a name.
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

// The number that the whole text is; nothing when there is anything else in it or the number
// doesn't fit. For what comes from outside.
template <std::integral Number>
std::optional<Number> parseNumber(std::string_view text, int base = 10) {
    Number number{};
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number, base);
    if (error != std::errc() || stop != end) return std::nullopt;
    return number;
}

// The number that the text begins with, 0 when there is none. "0x" makes it hexadecimal, another
// leading zero octal; the low 32 bits count.
uint32_t strToUInt(std::string_view text);
// The decimal number that the text begins with, 0 when there is none.
int64_t stringToInt64(std::string_view text);

// Base 16 (lower-case digits, a negative number as its two's complement), 8, or 10.
std::string intToString(int number, int base = 10);
std::string uintToString(unsigned number, int base = 10);
std::string uint64ToString(uint64_t number, int base = 10);
// "true" or "false".
std::string boolToString(bool value);

// Local time as "Thu Jan  1 00:00:00 1970".
std::string timeToString(time_t time);

// Whether all characters are printable ASCII.
bool isPrintable(std::string_view text);

// Makes the text safe to show or store on one line. "$", backslashes and the blanks at both ends
// get a backslash; unprintable characters become "\n", "\t", "\f", "\r" or "\0x1b".
std::string escapeSpecialChars(std::string_view text);

// "0:1B:63:84:45:e6" and the like.
bool isValidEtherAddress(std::string_view text);

}  // namespace zorv
