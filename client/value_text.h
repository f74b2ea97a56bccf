// The quoting rules of the audit configuration's values. A backslash takes the next character as it
// is, or makes a control character or a byte of it ("\n", "\x2C"); double quotes keep white space
// and commas, single quotes keep backslashes as well.
#pragma once

#include <string>
#include <string_view>

// Follows backslashes and quotes through a text from left to right.
class QuoteTracker final {
public:
    void take(char c);
    // Whether the next character is taken as it is, or stands inside quotes.
    bool isEscaped() const { return m_isEscaped; }
    bool isQuoted() const { return m_quote != '\0'; }
    bool isSingleQuoted() const { return m_quote == '\''; }

private:
    bool m_isEscaped = false;
    char m_quote = '\0';
};

// Whether what follows the text would be escaped, or stand inside quotes.
bool VFWIsEscaped(std::string_view text);
bool VFWIsQuoted(std::string_view text);

// Escapes outside quotes become their characters.
void VFWRemoveEscapes(std::string& text);
// Quotes go, and escapes inside double ones become their characters.
void VFWRemoveQuotes(std::string& text);
// The same, but only when one pair of quotes encloses the whole text.
void VFWUnescapeValue(std::string& text);
// No white space at either end, and one blank for each run of it outside quotes.
void VFWRemoveWhiteSpaces(std::string& text);
// "\t", "\n", "\r", "\v" and "\f" become control characters, inside quotes too.
void VFWReplaceSpecials(std::string& text);
// Leaves a text of nothing but white space as it is.
void VFWTrimWhiteSpace(std::string& text);

// "file:/path"
bool VFWIsFileReference(std::string_view text);
// The path of a file reference; another text without its escapes.
std::string VFWGetFileNameFromFileReference(std::string_view text);

// Whether a text is an item of a list with commas or white space in between.
bool VFWIsStringInList(std::string_view list, std::string_view text);

// "\x2C" for a comma.
std::string VFWEscapeToHex(char c);
// The text in quotes, so that reading it as a value or as a list's item gives the same text.
std::string VFWEscapeValue(std::string_view text);
