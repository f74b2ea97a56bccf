#include "base/foundation/text.h"

#include <fnmatch.h>

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "safe/text.h"

namespace zorv {

namespace {

constexpr std::string_view BLANKS = " \t\n\r\v\f";

constexpr char toUpper(char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; }
constexpr char toLower(char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; }
constexpr bool sameIgnoringCase(char a, char b) { return toLower(a) == toLower(b); }

template <class IsDelimiter>
std::vector<std::string> split(std::string_view text, bool keepEmpty, IsDelimiter isDelimiter) {
    std::vector<std::string> pieces;
    size_t start = 0;
    for (size_t i = 0; i <= text.size(); ++i) {
        if (i < text.size() && !isDelimiter(i)) continue;
        if (keepEmpty || i > start) pieces.emplace_back(text.substr(start, i - start));
        start = i + 1;
    }
    return pieces;
}

}  // namespace

std::string VS(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = formatList(format, arguments);
    va_end(arguments);
    return text;
}

std::string formatList(const char* format, va_list arguments) {
    char buffer[512];
    va_list again;
    va_copy(again, arguments);
    const int length = vsnprintf(buffer, sizeof buffer, format, arguments);

    std::string text;
    if (length >= 0 && static_cast<size_t>(length) < sizeof buffer) {
        text.assign(buffer, length);
    } else if (length >= 0) {
        text.resize(length);
        vsnprintf(text.data(), text.size() + 1, format, again);
    }
    va_end(again);
    return text;
}

std::string upper(std::string_view text) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), toUpper);
    return result;
}

std::string lower(std::string_view text) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), toLower);
    return result;
}

std::u16string upperWide(std::u16string_view text) {
    std::u16string result(text);
    for (char16_t& unit : result)
        if (unit >= u'a' && unit <= u'z') unit -= u'a' - u'A';
    return result;
}

std::u16string lowerWide(std::u16string_view text) {
    std::u16string result(text);
    for (char16_t& unit : result)
        if (unit >= u'A' && unit <= u'Z') unit += u'a' - u'A';
    return result;
}

std::string trim(std::string_view text) {
    const size_t first = text.find_first_not_of(BLANKS);
    if (first == std::string_view::npos) return {};
    return std::string(text.substr(first, text.find_last_not_of(BLANKS) - first + 1));
}

bool equalNoCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, sameIgnoringCase);
}

bool startsWith(std::string_view text, std::string_view prefix, Case match) {
    return match == Case::exact ? text.starts_with(prefix)
                                : equalNoCase(text.substr(0, prefix.size()), prefix);
}

bool containsNoCase(std::string_view text, std::string_view part) {
    return part.empty() || !std::ranges::search(text, part, sameIgnoringCase).empty();
}

bool StringCaseLessThan::operator()(std::string_view a, std::string_view b) const {
    const auto rank = [](char c) { return static_cast<unsigned char>(toLower(c)); };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

bool matchesAnyPattern(const std::vector<std::string>& patterns, std::string_view text,
                       Case match) {
    const std::string value(text);
    const int flags = match == Case::ignored ? FNM_CASEFOLD : 0;
    return std::ranges::any_of(patterns, [&](const std::string& pattern) {
        return fnmatch(pattern.c_str(), value.c_str(), flags) == 0;
    });
}

std::vector<std::string> tokenize(std::string_view text, std::string_view delimiters) {
    return split(text, false,
                 [&](size_t i) { return delimiters.find(text[i]) != std::string_view::npos; });
}

std::vector<std::string> splitAny(std::string_view text, std::string_view delimiters) {
    return split(text, true,
                 [&](size_t i) { return delimiters.find(text[i]) != std::string_view::npos; });
}

std::vector<std::string> splitChar(std::string_view text, char delimiter) {
    return splitAny(text, {&delimiter, 1});
}

std::vector<std::string> splitEscaped(std::string_view text, std::string_view delimiters,
                                      bool keepEmpty) {
    if (text.empty()) return {};
    return split(text, keepEmpty, [&](size_t i) {
        return delimiters.find(text[i]) != std::string_view::npos &&
               (i == 0 || text[i - 1] != '\\');
    });
}

std::string substringBefore(std::string_view text, std::string_view separator) {
    return std::string(text.substr(0, text.find(separator)));
}

uint32_t strToUInt(std::string_view text) {
    return static_cast<uint32_t>(strtoul(std::string(text).c_str(), nullptr, 0));
}

int64_t stringToInt64(std::string_view text) {
    return strtoll(std::string(text).c_str(), nullptr, 10);
}

std::string intToString(int number, int base) {
    return base == 16 || base == 8 ? uintToString(number, base) : std::to_string(number);
}

std::string uintToString(unsigned number, int base) { return uint64ToString(number, base); }

std::string uint64ToString(uint64_t number, int base) {
    char digits[24];
    const auto end = std::to_chars(std::begin(digits), std::end(digits), number,
                                   base == 16 || base == 8 ? base : 10);
    return {digits, end.ptr};
}

std::string boolToString(bool value) { return value ? "true" : "false"; }

std::string timeToString(time_t time) {
    char buffer[64];
    if (!ctime_r(&time, buffer)) return "ctime_r failed";
    return trim(buffer);
}

bool isPrintable(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return IsPrintChar(c); });
}

bool isValidEtherAddress(std::string_view text) {
    const auto fields = splitChar(text, ':');
    return fields.size() == 6 && std::ranges::all_of(fields, [](const std::string& field) {
               return parseNumber<unsigned>(field, 16).value_or(UINT_MAX) <= 255;
           });
}

bool endsWith(std::string_view text, std::string_view suffix, Case match) {
    return text.size() > suffix.size() &&
           startsWith(text.substr(text.size() - suffix.size()), suffix, match);
}

std::string appendIfMissing(std::string_view text, std::string_view separator,
                            std::string_view tail) {
    std::string whole(text);
    if (text.find(separator) == text.npos) whole.append(separator).append(tail);
    return whole;
}

std::string escapeSpecialChars(std::string_view text) {
    constexpr std::string_view SPECIAL = "$\\\n\t\f\r", WRITTEN_AS = "$\\ntfr";
    const size_t first = text.find_first_not_of(' '), last = text.find_last_not_of(' ');
    std::string escaped;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (const size_t special = SPECIAL.find(c); special != SPECIAL.npos)
            escaped += {'\\', WRITTEN_AS[special]};
        else if (i < first || i > last)
            escaped += "\\ ";
        else if (IsPrintChar(c))
            escaped += c;
        else
            escaped += "\\0x" + intToString(static_cast<signed char>(c), 16);
    }
    return escaped;
}

}  // namespace zorv
