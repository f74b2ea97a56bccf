// The grammar of the configuration file: "key: value" lines, comments, quotes, backslash escapes
// and `$NAME` references. A value's "file form" is the value as the file has it, with quotes and
// escapes. All functions run in linear time.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Some editors put this mark at the start of a file.
inline constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";

// Tracks open quotes and backslashes while a text is passed to it character by character.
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

// Removes the next logical line from `text` and returns it. A line that ends with a backslash
// continues in the next line. A comment continues only with `continueComments`, and only into
// another comment.
std::string getLine(std::string_view& text, bool continueComments = false);

struct PropertyLine {
    std::string key;
    // The file form of the value: white space is collapsed and escapes such as "\t" are decoded,
    // but quotes, other escapes and references are still there.
    std::string value;
};
// Splits a logical line into key and value. Returns nothing for a comment or a line without a key.
std::optional<PropertyLine> getPropertyFromLine(std::string_view line);

// The steps from the text in the file to the plain value, in their order: collapse white space
// outside quotes; decode "\t", "\n" and the like; decode the other escapes outside quotes; remove
// quotes that enclose the whole value.
std::string removeWhitespaces(std::string_view text);
std::string replaceSpecials(std::string_view text);
std::string removeEscapes(std::string_view text);
std::string removeQuotes(std::string_view text);
inline std::string plainValue(std::string_view fileForm) {
    return removeQuotes(removeEscapes(fileForm));
}

// Splits a list into its items at white space and commas that are neither quoted nor escaped.
// Within an item, as in o'brien, a single quote is an ordinary character.
std::vector<std::string> splitValueList(std::string_view fileForm);

// What loading does with the `$NAME` references in a value.
enum class References {
    // References are replaced by their values. Every dollar sign that remains is literal.
    expand,
    // References are kept, so that a value can be changed and saved with them. Each gets a second
    // dollar sign behind its name (`$HOME$/x`), and a literal dollar sign is doubled.
    mark,
};

// Replaces every reference by the text that `valueOf` returns for its name.
std::string expandReferences(std::string_view value,
                             const std::function<std::string(const std::string&)>& valueOf);
// Convert a value to the form of `References::mark`, and back.
std::string markReferences(std::string_view value);
std::string unmarkReferences(std::string_view value);

// The file form of a value, a list item or a key: the reverse of `plainValue`.
std::string escapeValue(std::string_view text, References references = References::expand);
std::string escapeKey(std::string_view key);

}  // namespace zorv
