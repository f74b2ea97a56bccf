#include "base/host/pam_rules.h"

#include <algorithm>

#include "base/foundation/text.h"

namespace zorv {

namespace {

constexpr std::string_view BLANKS = " \t";
constexpr size_t npos = std::string::npos;
// No stack has so many rules. Longer jumps fail in libpam whatever their count.
constexpr size_t LONGEST_JUMP = 10000;

// What the controls that are a single word stand for.
constexpr struct {
    std::string_view control, onSuccess, onFailure;
} NAMED_CONTROLS[] = {
    {"required", "ok", "bad"},
    {"requisite", "ok", "die"},
    {"sufficient", "done", "ignore"},
    {"optional", "ok", "ignore"},
    {"include", "ok", "ok"},
    {"substack", "ok", "ok"},
    {"", "ok", "ok"},
};

// Reads on from `line` across comments and blank lines while a backslash continues the rule.
// Returns the position behind the rule, and its text without comments in `text`.
size_t readRule(const Lines& lines, size_t line, std::string& text) {
    bool isContinued = false;
    do {
        const std::string content = trim(substringBefore(lines[line], "#"));
        if (content.empty()) continue;
        // A comment behind the text ends the rule even when it ends with a backslash.
        isContinued = content.ends_with('\\') && lines[line].find('#') == npos;
        text += content.substr(0, content.size() - isContinued) + " ";
    } while (++line < lines.size() && isContinued);
    return line;
}

std::string takeWord(std::string& text) {
    text = trim(text);
    const size_t end = text.starts_with('[') ? std::min(text.find(']'), text.size() - 1) + 1
                                             : std::min(text.find_first_of(BLANKS), text.size());
    const std::string word = text.substr(0, end);
    text = trim(text.substr(end));
    return word;
}

bool isStackName(std::string_view word) {
    return word == "auth" || word == "account" || word == "session" || word == "password";
}

PamRule parseRule(std::string text) {
    PamRule rule;
    // A hyphen only keeps libpam from logging that the module is missing.
    const auto takeStack = [&] {
        const std::string word = lower(takeWord(text));
        return word.substr(word.starts_with('-'));
    };
    rule.stack = takeStack();
    if (rule.stack != INCLUDE_ALL) {
        if (!isStackName(rule.stack)) rule.stack += " " + takeStack();
        rule.control = takeWord(text);
    }
    rule.module = text;
    return rule;
}

// The positions of the rules that a jump over `count` rules passes.
std::vector<size_t> jumpedOver(const std::vector<PamRule>& rules, size_t from, size_t count) {
    std::vector<size_t> passed;
    for (size_t i = from + 1; i < rules.size() && passed.size() < count; ++i)
        if (rules[i].isIn(rules[from].stack)) passed.push_back(i);
    return passed;
}

// Gives each count in the rule's control its new value. libpam takes no count of 0; the word for
// that is "ignore".
void changeCounts(Lines& lines, const PamRule& rule, const std::function<size_t(size_t)>& change) {
    if (!rule.control.starts_with('[')) return;
    for (size_t number = rule.first; number < rule.end; ++number) {
        std::string& line = lines[number];
        if (isCommentLine(line)) continue;
        for (size_t at = line.find_first_of("=]"); at != npos;
             at = line.find_first_of("=]", at + 1)) {
            if (line[at] == ']') return;
            const size_t start = std::min(line.find_first_not_of(BLANKS, at + 1), line.size());
            const size_t end = std::min(line.find_first_not_of("0123456789", start), line.size());
            const auto old = parseNumber<size_t>(line.substr(start, end - start));
            if (!old || *old > LONGEST_JUMP) continue;
            const size_t count = change(*old);
            if (count != *old)
                line.replace(start, end - start, count ? std::to_string(count) : "ignore");
        }
    }
}

}  // namespace

bool PamRule::isInclude() const { return stack == INCLUDE_ALL || equalNoCase(control, "include"); }
bool PamRule::leadsToFile() const { return isInclude() || equalNoCase(control, "substack"); }

std::vector<PamRule> readPamRules(const Lines& lines) {
    std::vector<PamRule> rules;
    for (size_t line = 0; line < lines.size();) {
        std::string text;
        const size_t end = readRule(lines, line, text);
        if (!text.empty()) {
            rules.push_back(parseRule(text));
            rules.back().first = line;
            rules.back().end = end;
        }
        line = end;
    }
    return rules;
}

std::string actionFor(const PamRule& rule, std::string_view result) {
    for (const auto& named : NAMED_CONTROLS)
        if (equalNoCase(rule.control, named.control))
            return std::string(result == "success" ? named.onSuccess : named.onFailure);
    std::string otherwise = "bad";
    const std::vector<std::string> words = tokenize(rule.control, "[]= \t");
    for (size_t i = 0; i + 1 < words.size(); i += 2) {
        if (words[i] == result) return words[i + 1];
        if (words[i] == "default") otherwise = words[i + 1];
    }
    return otherwise;
}

size_t longestJump(const PamRule& rule) {
    size_t longest = 0;
    if (rule.control.starts_with('['))
        for (const std::string& word : tokenize(rule.control, "[]= \t"))
            longest = std::max(longest, parseNumber<size_t>(word).value_or(0));
    return longest;
}

void insertPamRules(Lines& lines, size_t position, const Lines& added) {
    const std::vector<PamRule> rules = readPamRules(lines), addedRules = readPamRules(added);
    for (size_t i = 0; i < rules.size() && rules[i].first < position; ++i)
        changeCounts(lines, rules[i], [&](size_t count) {
            const auto isBetween = [&](const PamRule& rule) {
                return rule.first > rules[i].first && rule.first < position &&
                       rule.isIn(rules[i].stack);
            };
            if (count <= size_t(std::ranges::count_if(rules, isBetween))) return count;
            return count + std::ranges::count(addedRules, rules[i].stack, &PamRule::stack);
        });
    lines.insert(lines.begin() + position, added.begin(), added.end());
}

void removePamRules(Lines& lines, const std::function<bool(const PamRule&)>& isRemoved) {
    const std::vector<PamRule> rules = readPamRules(lines);
    std::vector<bool> removed;
    for (const PamRule& rule : rules) removed.push_back(isRemoved(rule));
    for (size_t i = 0; i < rules.size(); ++i)
        changeCounts(lines, rules[i], [&](size_t count) {
            return count - std::ranges::count_if(jumpedOver(rules, i, count),
                                                 [&](size_t passed) { return removed[passed]; });
        });
    for (size_t i = rules.size(); i-- > 0;)
        if (removed[i]) lines.erase(lines.begin() + rules[i].first, lines.begin() + rules[i].end);
}

}  // namespace zorv
