// The quoting rules for values in the audit configuration. A backslash makes the next character
// literal, or forms a control character or a byte ("\n", "\x2C"). Double quotes protect white space
// and commas; single quotes protect backslashes too.
#pragma once

#include <string>
#include <string_view>

// Tracks escapes and quotes while a text is fed to `take`, character by character.
class QuoteTracker final {
public:
    void take(char c);
    // These describe the position after the last character taken.
    bool isEscaped() const { return m_isEscaped; }
    bool isQuoted() const { return m_quote != '\0'; }
    bool isSingleQuoted() const { return m_quote == '\''; }

private:
    bool m_isEscaped = false;
    char m_quote = '\0';
};

// These return whether a character appended to `text` would be escaped, or inside quotes.
bool VFWIsEscaped(std::string_view text);
bool VFWIsQuoted(std::string_view text);

// Replaces the escape sequences outside quotes by their characters.
void VFWRemoveEscapes(std::string& text);
// Removes the quotes, and replaces the escape sequences inside double quotes by their characters.
void VFWRemoveQuotes(std::string& text);
// Calls VFWRemoveQuotes if one pair of quotes encloses the whole text, and does nothing otherwise.
void VFWUnescapeValue(std::string& text);
// Removes the white space at both ends, and turns each run of it outside quotes into one blank.
void VFWRemoveWhiteSpaces(std::string& text);
// Replaces "\t", "\n", "\r", "\v" and "\f" by their control characters, inside quotes too.
void VFWReplaceSpecials(std::string& text);
// Removes the white space at both ends. A text that is all white space is left unchanged.
void VFWTrimWhiteSpace(std::string& text);

// Returns whether `text` begins with "file:", ignoring backslashes.
bool VFWIsFileReference(std::string_view text);
// Returns the path in a reference "file:/path". Any other text is returned with its escapes
// removed.
std::string VFWGetFileNameFromFileReference(std::string_view text);

// Returns whether `text` is an item of `list`, whose items are separated by commas or white space.
bool VFWIsStringInList(std::string_view list, std::string_view text);

// Returns the hexadecimal escape sequence of `c`: "\x2C" for a comma.
std::string VFWEscapeToHex(char c);
// Quotes and escapes `text`, so that it reads back unchanged as a value or as an item of a list.
std::string VFWEscapeValue(std::string_view text);
