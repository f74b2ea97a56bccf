// The grammar of the configuration file: "key: value" lines, comments, quotes, backslash escapes
// and `$NAME` references. All functions take time in proportion to their text.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Follows quotes and backslashes through a text, character by character.
class QuoteState final {
public:
    void pass(char c);
    // Whether an odd number of backslashes stands before the next character.
    bool isEscaped() const { return m_escaped; }
    bool isQuoted() const { return m_quote != 0; }
    bool inSingleQuotes() const { return m_quote == '\''; }

private:
    char m_quote = 0;
    bool m_escaped = false;
};

// Whether the text ends with an odd number of backslashes, which escape what follows.
bool isEscaped(std::string_view text);

// Takes the next logical line off `text`: what ends with a backslash goes on in the next line. With
// `continueComments` comments do that too, as long as comments follow.
std::string getLine(std::string_view& text, bool continueComments = false);

struct PropertyLine {
    std::string key;
    // As it stands in the file, with blanks and control characters settled: still with its quotes,
    // escapes and references.
    std::string value;
};
// Nothing for a comment or a line without a key.
std::optional<PropertyLine> getPropertyFromLine(std::string_view line);

// The steps from the file's form of a value to the value itself.
std::string removeWhitespaces(std::string_view text);
std::string replaceSpecials(std::string_view text);
std::string removeEscapes(std::string_view text);
std::string removeQuotes(std::string_view text);
inline std::string plainValue(std::string_view fileForm) {
    return removeQuotes(removeEscapes(fileForm));
}

// The items of a list, parted by blanks and commas outside of quotes.
std::vector<std::string> splitValueList(std::string_view fileForm);

// What becomes of the `$NAME`s in a value.
enum class References {
    // They are replaced, and every dollar that is left is one.
    expand,
    // They stay, with a second dollar behind their name (`$HOME$/x`), and a dollar that is no
    // reference is doubled. So a value can be changed and put back into the file.
    mark,
};

// Puts the text that `valueOf` gives in the place of every reference.
std::string expandReferences(std::string_view value,
                             const std::function<std::string(const std::string&)>& valueOf);
std::string markReferences(std::string_view value);
std::string unmarkReferences(std::string_view value);

// The file's form of a value or of a list item: `plainValue` gives the text again.
std::string escapeValue(std::string_view text, References references = References::expand);
std::string escapeKey(std::string_view key);

}  // namespace zorv
