#include "base/host/config_lines.h"

#include "base/foundation/text.h"

namespace zorv {

static constexpr std::string_view WHITE_SPACE = " \t\n\v\f\r";

static bool isWhiteSpace(char c) { return WHITE_SPACE.find(c) != WHITE_SPACE.npos; }

Lines splitLines(std::string_view text) {
    Lines lines = splitChar(text, '\n');
    if (!lines.empty() && lines.back().empty()) lines.pop_back();
    return lines;
}

std::string joinLines(const Lines& lines) {
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    return text;
}

bool isCommentLine(std::string_view line) {
    const size_t first = line.find_first_not_of(WHITE_SPACE);
    return first != line.npos && line[first] == '#';
}

bool hasWordEnding(std::string_view line, std::string_view word) {
    const size_t start = line.find(word);
    if (start == line.npos) return false;
    const size_t end = start + word.size();
    return end == line.size() || isWhiteSpace(line[end]);
}

bool hasWord(std::string_view line, std::string_view word) {
    if (!hasWordEnding(line, word)) return false;
    const size_t start = line.find(word);
    return start == 0 || isWhiteSpace(line[start - 1]);
}

}  // namespace zorv
