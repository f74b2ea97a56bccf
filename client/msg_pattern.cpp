#include "client/msg_pattern.h"

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

namespace {

// Either a character to be matched, or a fork: the matching goes on both here and at `other`.
struct Step {
    char character;
    bool isFork;
    size_t other;
};
using Program = std::vector<Step>;

bool isPostfix(char c) { return c == '?' || c == '*'; }

bool compile(std::string_view pattern, Program& program) {
    while (!pattern.empty() && pattern.front() != ')') {
        std::string_view element = pattern.substr(0, 1);
        pattern.remove_prefix(1);
        const bool isGroup = element == "(";
        if (isGroup) {
            const size_t end = pattern.find(')');
            if (end == std::string_view::npos) return false;
            element = pattern.substr(0, end);
            pattern.remove_prefix(end + 1);
        }
        const char postfix =
            pattern.empty() || !isPostfix(pattern.front()) ? '\0' : pattern.front();
        const size_t start = program.size();
        if (postfix) program.push_back({'\0', true, 0});
        if (!isGroup)
            program.push_back({element.front(), false, 0});
        else if (!compile(element, program))
            return false;
        if (!postfix) continue;
        if (postfix == '*') program.push_back({'\0', true, start});
        program[start].other = program.size();
        pattern.remove_prefix(1);
        if (!pattern.empty() && isPostfix(pattern.front())) return false;
    }
    return true;
}

// `tried` holds the forks on the way here, so that an empty repetition ends.
int match(std::string_view text, const Program& program, size_t at,
          std::vector<std::pair<size_t, size_t>>& tried) {
    int count = 0;
    for (; at < program.size() && !program[at].isFork; ++at) {
        if (text.empty()) return PATTERN_TEXT_TOO_SHORT;
        if (text.front() != program[at].character) return count;
        text.remove_prefix(1);
        ++count;
    }
    if (at == program.size()) return count;

    const std::pair place(text.size(), at);
    if (std::ranges::find(tried, place) != tried.end()) return PATTERN_TEXT_TOO_SHORT;
    tried.push_back(place);
    const int there = match(text, program, program[at].other, tried);
    const int here = match(text, program, at + 1, tried);
    tried.pop_back();
    const int all = static_cast<int>(text.size());
    if (there == all || here == all) return count + all;
    if (there < 0 || here < 0) return PATTERN_TEXT_TOO_SHORT;
    return count + std::max(there, here);
}

}  // namespace

int MsgPatternMatch(std::string_view text, std::string_view pattern) {
    if (!text.data() || !pattern.data()) return PATTERN_NO_ARGUMENT;
    try {
        Program program;
        std::vector<std::pair<size_t, size_t>> tried;
        return compile(pattern, program) ? match(text, program, 0, tried) : PATTERN_MALFORMED;
    } catch (const std::exception&) {
        return PATTERN_MALFORMED;
    }
}
