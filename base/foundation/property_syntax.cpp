#include "base/foundation/property_syntax.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "safe/text.h"

namespace zorv {

namespace {

bool isComment(std::string_view line) { return line.starts_with('#') || line.starts_with('!'); }

bool isQuote(char c) { return c == '"' || c == '\''; }

bool isNameCharacter(char c) { return IsAlnumChar(static_cast<unsigned char>(c)) || c == '_'; }

bool isSpace(char c) { return IsSpaceChar(static_cast<unsigned char>(c)); }

std::string_view takePhysicalLine(std::string_view& text) {
    const size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    if (line.starts_with(BYTE_ORDER_MARK)) line.remove_prefix(BYTE_ORDER_MARK.size());
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

struct ControlLetter {
    char letter, character;
};
constexpr ControlLetter CONTROL_LETTERS[] = {
    {'f', '\f'}, {'n', '\n'}, {'r', '\r'}, {'t', '\t'}, {'v', '\v'},
};

char controlOfLetter(char letter) {
    for (const auto& row : CONTROL_LETTERS)
        if (row.letter == letter) return row.character;
    return 0;
}

char letterOfControl(char character) {
    for (const auto& row : CONTROL_LETTERS)
        if (row.character == character) return row.letter;
    return 0;
}

struct Escape {
    char character;
    size_t length;
};

// The escape that begins with the text's first character, a backslash.
Escape readEscape(std::string_view text) {
    if (text.size() < 2) return {'\\', 1};
    if (text[1] == 'x') {
        if (text.size() < 4) return {'\\', 1};
        const char digits[] = {text[2], text[3], 0};
        return {static_cast<char>(strtol(digits, nullptr, 16)), 4};
    }
    const char control = controlOfLetter(text[1]);
    return {control ? control : text[1], 2};
}

std::string hexEscape(char c) {
    char text[5];
    snprintf(text, sizeof text, "\\x%02X", static_cast<unsigned char>(c));
    return text;
}

// The name of a reference, given what follows its dollar: a single digit, or a word.
std::string_view referenceName(std::string_view text) {
    if (!text.empty() && IsDigitChar(static_cast<unsigned char>(text[0]))) return text.substr(0, 1);
    return text.substr(0, std::ranges::find_if_not(text, isNameCharacter) - text.begin());
}

// Copies `value`, and calls `dollar` for every dollar sign with the quote state, the text behind
// the sign and the result so far. `dollar` appends the replacement and returns how many characters
// behind the sign it has consumed.
template <class Dollar>
std::string replaceDollars(std::string_view value, Dollar dollar) {
    std::string result;
    result.reserve(value.size());
    QuoteState quotes;
    for (size_t i = 0; i < value.size(); ++i) {
        const size_t taken =
            value[i] == '$' ? dollar(quotes, value.substr(i + 1), result) : (result += value[i], 0);
        for (const char c : value.substr(i, taken + 1)) quotes.pass(c);
        i += taken;
    }
    return result;
}

}  // namespace

void QuoteState::pass(char c) {
    if (c == '\\') {
        m_escaped = !m_escaped;
        return;
    }
    if (isQuote(c) && !m_escaped) {
        if (!m_quote)
            m_quote = c;
        else if (m_quote == c)
            m_quote = 0;
    }
    m_escaped = false;
}

bool isEscaped(std::string_view text) {
    const size_t last = text.find_last_not_of('\\');
    return (text.size() - (last + 1)) % 2 == 1;
}

std::string getLine(std::string_view& text, bool continueComments) {
    std::string line(takePhysicalLine(text));
    const bool comment = isComment(line);
    while (isEscaped(line) && !text.empty()) {
        // An active line never belongs to a comment.
        if (comment && !(continueComments && isComment(text))) break;
        std::string_view next = takePhysicalLine(text);
        if (comment) next.remove_prefix(std::min(next.find_first_not_of("#!"), next.size()));
        line.back() = ' ';
        line += next;
    }
    return line;
}

std::optional<PropertyLine> getPropertyFromLine(std::string_view line) {
    if (isComment(line)) return std::nullopt;
    line.remove_prefix(std::ranges::find_if_not(line, isSpace) - line.begin());
    if (line.empty()) return std::nullopt;

    const auto isSeparator = [](char c) { return isSpace(c) || c == ':' || c == '='; };
    QuoteState before;
    before.pass(line[0]);
    size_t end = 1;
    while (end < line.size() && (before.isEscaped() || !isSeparator(line[end])))
        before.pass(line[end++]);

    PropertyLine property{plainValue(line.substr(0, end)), {}};
    if (property.key.empty()) return std::nullopt;
    if (end == line.size()) return property;

    const std::string_view value = line.substr(end + 1);
    const bool secondSeparator = line[end] != '=' && value.starts_with('=');
    property.value = replaceSpecials(removeWhitespaces(value.substr(secondSeparator)));
    return property;
}

std::string removeWhitespaces(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    QuoteState quotes;
    bool afterBlank = true;
    for (const char c : text) {
        const bool blank = isSpace(c) && !quotes.isQuoted();
        if (!blank)
            result += c;
        else if (!afterBlank)
            result += ' ';
        afterBlank = blank;
        quotes.pass(c);
    }
    if (afterBlank && !result.empty()) {
        result.pop_back();
        if (isEscaped(result)) result += ' ';
    }
    return result;
}

std::string replaceSpecials(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    bool escaped = false;
    for (const char c : text) {
        const char control = escaped ? controlOfLetter(c) : 0;
        if (control)
            result.back() = control;
        else
            result += c;
        escaped = c == '\\' && !escaped;
    }
    return result;
}

std::string removeEscapes(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    QuoteState quotes;
    for (size_t i = 0; i < text.size();) {
        const Escape next =
            text[i] == '\\' && !quotes.isQuoted() ? readEscape(text.substr(i)) : Escape{text[i], 1};
        result += next.character;
        for (const char c : text.substr(i, next.length)) quotes.pass(c);
        i += next.length;
    }
    return result;
}

std::string removeQuotes(std::string_view text) {
    if (text.size() < 2 || !isQuote(text[0])) return std::string(text);
    QuoteState quotes;
    quotes.pass(text[0]);
    size_t closing = 1;
    while (closing < text.size() && (text[closing] != text[0] || quotes.isEscaped()))
        quotes.pass(text[closing++]);
    if (closing != text.size() - 1) return std::string(text);

    const std::string_view inside = text.substr(1, text.size() - 2);
    if (text[0] == '\'') return std::string(inside);
    std::string result;
    result.reserve(inside.size());
    for (size_t i = 0; i < inside.size();) {
        const Escape next = inside[i] == '\\' ? readEscape(inside.substr(i)) : Escape{inside[i], 1};
        result += next.character;
        i += next.length;
    }
    return result;
}

std::vector<std::string> splitValueList(std::string_view fileForm) {
    const auto isSeparator = [](char c) { return isSpace(c) || c == ','; };
    std::vector<std::string> items;
    for (size_t i = 0; i < fileForm.size(); ++i) {
        if (isSeparator(fileForm[i])) continue;
        const size_t start = i;
        QuoteState quotes;
        std::string item;
        for (; i < fileForm.size(); ++i) {
            const bool isPlain = !quotes.isEscaped() && !quotes.isQuoted();
            if (isPlain && isSeparator(fileForm[i])) break;
            if (isPlain && i > start && fileForm[i] == '\'')
                item += '\\';
            else
                quotes.pass(fileForm[i]);
            item += fileForm[i];
        }
        items.push_back(plainValue(item));
    }
    return items;
}

std::string expandReferences(std::string_view value,
                             const std::function<std::string(const std::string&)>& valueOf) {
    return replaceDollars(
        value, [&](const QuoteState& quotes, std::string_view rest, std::string& result) -> size_t {
            if (quotes.inSingleQuotes() || quotes.isEscaped()) {
                result += '$';
                return 0;
            }
            const std::string_view name = referenceName(rest);
            if (!name.empty()) result += valueOf(std::string(name));
            return name.size();
        });
}

std::string markReferences(std::string_view value) {
    return replaceDollars(
        value, [](const QuoteState& quotes, std::string_view rest, std::string& result) -> size_t {
            if (quotes.inSingleQuotes()) {
                result += "$$";
                return 0;
            }
            if (quotes.isEscaped()) {
                result += "$\\$";
                return 0;
            }
            const std::string_view name = referenceName(rest);
            result.append("$").append(name).append("$");
            return name.size();
        });
}

std::string unmarkReferences(std::string_view value) {
    return replaceDollars(
        value, [](const QuoteState& quotes, std::string_view rest, std::string& result) -> size_t {
            result += '$';
            if (quotes.inSingleQuotes()) return rest.starts_with('$');
            if (quotes.isEscaped()) return rest.starts_with("\\$") ? 2 : 0;
            const std::string_view name = referenceName(rest);
            result += name;
            rest.remove_prefix(name.size());
            if (!rest.starts_with('$')) return name.size();
            // What follows must not lengthen the name.
            if (rest.size() == 1 || !isNameCharacter(rest[1])) return name.size() + 1;
            result += hexEscape(rest[1]);
            return name.size() + 2;
        });
}

std::string escapeValue(std::string_view text, References references) {
    // A quote at the start would be taken for an enclosing one once its own escape is gone.
    const bool quoted = std::ranges::any_of(text, isSpace) || (!text.empty() && isQuote(text[0]));
    std::string result(quoted, '"');
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (const char letter = letterOfControl(c)) {
            result.append("\\").append(1, letter);
        } else if (c == '$' && references == References::mark) {
            const std::string_view name = referenceName(text.substr(i + 1));
            const bool closed = text.substr(i + 1 + name.size()).starts_with('$');
            if (closed) i += name.size() + 1;
            if (closed && !name.empty())
                result.append("$").append(name).append("$");
            else
                result += "\\$\\$";
        } else {
            if (isQuote(c) || c == '\\' || c == '$' || (c == ',' && !quoted)) result += '\\';
            result += c;
        }
    }
    return result.append(quoted, '"');
}

std::string escapeKey(std::string_view key) {
    const auto isSpecial = [](char c) {
        return isSpace(c) || isQuote(c) || c == ':' || c == '=' || c == '\\';
    };
    if (!isComment(key) && std::ranges::none_of(key, isSpecial)) return std::string(key);
    std::string result = "\"";
    for (const char c : key) {
        const char letter = letterOfControl(c);
        if (isSpecial(c)) result += '\\';
        result += letter ? letter : c;
    }
    return result += '"';
}

}  // namespace zorv
