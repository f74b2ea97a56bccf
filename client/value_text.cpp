#include "client/value_text.h"

#include "client/config_file.h"
#include "safe/text.h"

namespace {

// The value of a hexadecimal digit as VFWEscapeValue writes them, or -1.
int digitOf(char c) {
    if (IsDigitChar(c)) return c - '0';
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

// Appends the character of the escape sequence at `at` to `result`, and returns the position after
// the sequence. An incomplete sequence at the end of the text keeps its backslash.
size_t appendUnescaped(std::string& result, std::string_view text, size_t at) {
    const std::string_view escape = text.substr(at, 4);
    if (escape.size() < 2 || (escape[1] == 'x' && escape.size() < 4)) {
        result += text[at];
        return at + 1;
    }
    if (escape[1] == 'x') {
        const int high = digitOf(escape[2]);
        const int low = digitOf(escape[3]);
        if (high >= 0 && low >= 0) {
            result += static_cast<char>(high << 4 | low);
            return at + 4;
        }
    }
    result += ProcessEscape(escape[1]);
    return at + 2;
}

}  // namespace

void QuoteTracker::take(char c) {
    if (m_isEscaped) {
        m_isEscaped = false;
    } else if (c == '\\') {
        m_isEscaped = true;
    } else if (c == m_quote) {
        m_quote = '\0';
    } else if (!m_quote && (c == '"' || c == '\'')) {
        m_quote = c;
    }
}

bool VFWIsEscaped(std::string_view text) {
    size_t backslashes = 0;
    while (backslashes < text.size() && text[text.size() - 1 - backslashes] == '\\') ++backslashes;
    return backslashes % 2 == 1;
}

bool VFWIsQuoted(std::string_view text) {
    QuoteTracker tracker;
    for (const char c : text) tracker.take(c);
    return tracker.isQuoted();
}

void VFWRemoveEscapes(std::string& text) {
    std::string result;
    QuoteTracker tracker;
    for (size_t i = 0; i < text.size();) {
        if (text[i] == '\\' && !tracker.isQuoted()) {
            i = appendUnescaped(result, text, i);
            continue;
        }
        tracker.take(text[i]);
        result += text[i++];
    }
    text = std::move(result);
}

void VFWRemoveQuotes(std::string& text) {
    std::string result;
    QuoteTracker tracker;
    for (size_t i = 0; i < text.size();) {
        const bool isDoubleQuoted = tracker.isQuoted() && !tracker.isSingleQuoted();
        if (text[i] == '\\' && isDoubleQuoted) {
            i = appendUnescaped(result, text, i);
            continue;
        }
        const bool wasQuoted = tracker.isQuoted();
        tracker.take(text[i]);
        if (tracker.isQuoted() == wasQuoted) result += text[i];
        ++i;
    }
    text = std::move(result);
}

void VFWUnescapeValue(std::string& text) {
    if (text.size() < 2 || (text[0] != '"' && text[0] != '\'')) return;
    bool isEscaped = false;
    for (size_t i = 1; i < text.size(); ++i) {
        if (!isEscaped && text[i] == text[0]) {
            if (i + 1 == text.size()) VFWRemoveQuotes(text);
            return;
        }
        isEscaped = !isEscaped && text[i] == '\\';
    }
}

void VFWRemoveWhiteSpaces(std::string& text) {
    std::string result;
    QuoteTracker tracker;
    bool follows = true;  // the start or white space
    for (const char c : text) {
        const bool isSpace = IsSpaceChar(c) && !tracker.isQuoted();
        tracker.take(c);
        if (!isSpace)
            result += c;
        else if (!follows)
            result += ' ';
        follows = isSpace;
    }
    if (result.ends_with(' ') &&
        !VFWIsEscaped(std::string_view(result).substr(0, result.size() - 1)))
        result.pop_back();
    text = std::move(result);
}

void VFWReplaceSpecials(std::string& text) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\' || i + 1 == text.size()) {
            result += text[i];
            continue;
        }
        const char next = text[++i];
        if (ProcessEscape(next) == next) result += '\\';
        result += ProcessEscape(next);
    }
    text = std::move(result);
}

void VFWTrimWhiteSpace(std::string& text) {
    if (const std::string_view core = trimmed(text); !core.empty()) text = std::string(core);
}

bool VFWIsFileReference(std::string_view text) {
    constexpr std::string_view PREFIX = "file:";
    size_t matched = 0;
    for (size_t i = 0; i < text.size() && matched < PREFIX.size(); ++i) {
        if (text[i] == '\\') continue;
        if (text[i] != PREFIX[matched++]) return false;
    }
    return matched == PREFIX.size();
}

std::string VFWGetFileNameFromFileReference(std::string_view text) {
    std::string name(text);
    VFWRemoveEscapes(name);
    if (!VFWIsFileReference(name)) return name;
    name.erase(0, name.find(':') + 1);
    VFWTrimWhiteSpace(name);
    return name;
}

bool VFWIsStringInList(std::string_view list, std::string_view text) {
    for (size_t i = 0; i < list.size(); ++i) {
        std::string item;
        for (; i < list.size() && !isListSeparator(list[i]); ++i) {
            const bool isEscape = list[i] == '\\' && i + 1 < list.size();
            item += isEscape ? ProcessEscape(list[++i]) : list[i];
        }
        if (!item.empty() && item == text) return true;
    }
    return false;
}

std::string VFWEscapeToHex(char c) {
    constexpr char DIGITS[] = "0123456789ABCDEF";
    const auto byte = static_cast<unsigned char>(c);
    return {'\\', 'x', DIGITS[byte >> 4], DIGITS[byte & 15]};
}

std::string VFWEscapeValue(std::string_view text) {
    std::string value = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') value.append("\\") += c;
        // "\$" and "\n" would not do: the reader processes them before it removes the quotes.
        else if (c == '$' || IsCntrlChar(c))
            value += VFWEscapeToHex(c);
        else
            value += c;
    }
    return value + "\"";
}
