#include "cardrig/pam_line.h"

#include <algorithm>
#include <cctype>

#include "base/foundation/text.h"

namespace smartcard {
namespace {

using namespace zorv;

bool isWordCharacter(char c) {
    return isalnum(static_cast<unsigned char>(c)) ||
           std::string_view("_.-\\").find(c) != std::string_view::npos;
}

// The length of the token that `text` begins with: a word, or all from "[" to the last "]".
size_t tokenLength(std::string_view text) {
    if (text.front() != '[') return std::ranges::find_if_not(text, isWordCharacter) - text.begin();
    const size_t close = text.rfind(']');
    return close == std::string_view::npos ? 0 : close + 1;
}

void skipToToken(std::string_view& text) {
    while (!text.empty() && tokenLength(text) == 0) text.remove_prefix(1);
}

std::string takeToken(std::string_view& text) {
    skipToToken(text);
    if (text.empty()) return {};
    const std::string token(text.substr(0, tokenLength(text)));
    text.remove_prefix(token.size());
    return token;
}

void takeOverAllButArguments(PAMLine& line, const PAMLine& other) {
    line.type = other.type;
    line.control = other.control;
    line.module = other.module;
}

}  // namespace

PAMLine::PAMLine(std::string_view text) {
    const std::string rule = trim(text.substr(0, text.rfind('#')));
    std::string_view rest = rule;
    type = takeToken(rest);
    control = takeToken(rest);
    module = takeToken(rest);
    skipToToken(rest);
    args = tokenize(rest, " \t");
}

std::string PAMLine::print() const {
    std::string text = type + "\t" + control + "\t" + module + "\t";
    for (const std::string& argument : args) text += argument + " ";
    return text;
}

void PAMLine::apply(const PAMLine& other) {
    takeOverAllButArguments(*this, other);
    const auto isThere = [&](const std::string& argument) {
        return listContains(args, argument, Case::exact);
    };
    if (!std::ranges::all_of(other.args, isThere))
        args.insert(args.end(), other.args.begin(), other.args.end());
}

void PAMLine::unapply(const PAMLine& other) {
    takeOverAllButArguments(*this, other);
    std::erase_if(args, [&](const std::string& argument) {
        return listContains(other.args, argument, Case::exact);
    });
}

bool isCommentLine(std::string_view line) {
    const size_t first = line.find_first_not_of(" \t");
    return first != std::string_view::npos && line[first] == '#';
}

bool isRuleLine(std::string_view line) {
    const std::string stripped = trim(line);
    return !stripped.empty() && !isCommentLine(stripped);
}

}  // namespace smartcard
