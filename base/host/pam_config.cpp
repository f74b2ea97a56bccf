#include "base/host/pam_config.h"

#include <algorithm>
#include <optional>
#include <set>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/foundation/version.h"

namespace zorv {

namespace {

LogCategory logger("util.configfiles");

// The agent's lines as bits, in the order in which they are written.
enum AgentLine : unsigned {
    MARKER = 1 << 0,
    AUTH = 1 << 1,
    AUTH_AFTER_OTHERS = 1 << 2,
    GATE = 1 << 3,
    AUTH_DENY = 1 << 4,
    ACCOUNT = 1 << 5,
    SESSION = 1 << 6,
    PASSWORD = 1 << 7,
};

constexpr struct ModuleLine {
    AgentLine bit;
    const char *type, *control, *arguments;
} MODULE_LINES[] = {
    {AUTH, "auth", "sufficient", ""},
    {AUTH_AFTER_OTHERS, "auth", "sufficient", " try_first_pass"},
    {GATE, "auth", "sufficient", " enable_xrpamgate"},
    {AUTH_DENY, "auth", "requisite", " deny"},
    {ACCOUNT, "account", "sufficient", ""},
    {ACCOUNT, "account", "requisite", " deny"},
    {SESSION, "session", "required", " homedir"},
    {PASSWORD, "password", "sufficient", " try_first_pass"},
    {PASSWORD, "password", "requisite", " deny"},
};

constexpr unsigned ALL_BUT_AUTH = MARKER | ACCOUNT | SESSION | PASSWORD;
constexpr unsigned FIRST_AUTH = AUTH | AUTH_DENY;
constexpr unsigned LATER_AUTH = MARKER | AUTH_AFTER_OTHERS | AUTH_DENY;

// Indexed by `PamFileKind`.
constexpr struct Recipe {
    // What goes to the top of the file.
    unsigned top;
    // What else goes there when no auth line must precede ours.
    unsigned topAuth;
    // What follows the last auth line that must precede ours.
    unsigned laterAuth;
} RECIPES[] = {
    {ALL_BUT_AUTH, FIRST_AUTH, LATER_AUTH},
    {MARKER, FIRST_AUTH, LATER_AUTH},
    {MARKER | ACCOUNT, 0, LATER_AUTH},
    {MARKER | SESSION, 0, LATER_AUTH},
    {MARKER | PASSWORD, 0, LATER_AUTH},
    {ALL_BUT_AUTH, 0, 0},
    {ALL_BUT_AUTH, GATE | AUTH_DENY, MARKER | GATE | AUTH_DENY},
    {0, MARKER | GATE, MARKER | GATE},
    {ALL_BUT_AUTH, FIRST_AUTH, LATER_AUTH},
};

void insertAgentLines(Lines& lines, size_t position, unsigned wanted) {
    Lines added;
    if (wanted & MARKER)
        added.push_back("# lines inserted by Velmora Halvard (" + productVersionText() + ")");
    for (const ModuleLine& line : MODULE_LINES)
        if (wanted & line.bit)
            added.push_back(
                VS("%-11s%-15s%s%s", line.type, line.control, PAM_MODULE_PATH, line.arguments));
    lines.insert(lines.begin() + position, added.begin(), added.end());
}

bool callsAgentModule(const std::string& line) {
    return !isCommentLine(line) && hasWordEnding(line, PAM_MODULE_PATH);
}

// "pam_rootok" is named by "pam_rootok.so", "/lib/security/pam_rootok.so" and "libpam_rootok.so".
bool namesModule(std::string_view line, std::string_view module) {
    const size_t start = line.find(module);
    if (start == line.npos) return false;
    std::string_view before = line.substr(0, start);
    if (before.ends_with("lib")) before.remove_suffix(3);
    const std::string_view after = line.substr(start + module.size());
    const auto isBoundary = [](char c, char mark) {
        return c == mark || isspace(static_cast<unsigned char>(c));
    };
    return (before.empty() || isBoundary(before.back(), '/')) &&
           (after.empty() || isBoundary(after.front(), '.'));
}

// Empty for a comment and for a line that belongs to no stack.
std::string_view stackOf(const std::string& line) {
    if (isCommentLine(line)) return {};
    for (const std::string_view stack : {"auth", "account", "session", "password"})
        if (hasWordEnding(line, stack)) return stack;
    return {};
}

// The position of the last auth line that must precede ours. The search ends as soon as the file
// has shown lines of all four stacks.
std::optional<size_t> findLastPrecedingLine(const Lines& lines) {
    constexpr size_t STACKS = 4;
    const ValueListPtr modules =
        Props().getValueList(PN::PAM_CONFIG_PRECEDING_AUTHLIBS, DEFAULT_PRECEDING_AUTHLIBS);
    std::optional<size_t> last;
    std::set<std::string_view> seen;
    for (size_t position = 0; position < lines.size() && seen.size() < STACKS; ++position) {
        const std::string_view stack = stackOf(lines[position]);
        if (!stack.empty()) seen.insert(stack);
        const auto isNamed = [&](const std::string& module) {
            return namesModule(lines[position], module);
        };
        if (stack == "auth" && std::ranges::any_of(*modules, isNamed)) last = position;
    }
    return last;
}

// The most lines of its stack that a control such as "[success=2 default=ignore]" skips.
size_t longestJump(std::string_view line) {
    const size_t open = line.find('[');
    // Further on, brackets enclose an argument of the module.
    if (open == line.npos || tokenize(line.substr(0, open), " \t").size() != 1) return 0;
    size_t longest = 0;
    for (const std::string& word : tokenize(substringBefore(line.substr(open), "]"), "[= \t"))
        longest = std::max(longest, parseNumber<size_t>(word).value_or(0));
    return longest;
}

// The position behind the rule that starts at `position`. A backslash at the end of a line
// continues the rule, also across comments and blank lines.
size_t endOfRule(const Lines& lines, size_t position) {
    bool isContinued = false;
    do {
        const std::string text = trim(lines[position]);
        if (!text.empty() && !isCommentLine(text))
            isContinued = text.ends_with('\\') && text.find('#') == text.npos;
    } while (++position < lines.size() && isContinued);
    return position;
}

// The first position behind the line `last` that is neither within a rule nor jumped over by an
// auth rule. Lines inserted under a jump would make it land too early, for instance on pam_deny.
size_t findPlaceBehind(const Lines& lines, size_t last) {
    size_t position = 0;
    for (size_t skipped = 0; position < lines.size() && (position <= last || skipped);
         position = endOfRule(lines, position))
        if (stackOf(lines[position]) == "auth")
            skipped = std::max(skipped ? skipped - 1 : 0, longestJump(lines[position]));
    return position;
}

// Returns whether the line was changed.
bool ProcessPAMLine(std::string& line, const char* service) {
    if (isCommentLine(line) || !hasWord(line, service) || line.find("pam_velmorix") == line.npos)
        return false;
    LOG(logger, DEBUG, "Comment pam_velmorix line for %s line", service);
    line.insert(0, "#");
    return true;
}

}  // namespace

Lines ProcessPAM_D_File(Lines lines, PamFileKind kind) {
    if (std::ranges::any_of(lines, callsAgentModule)) return lines;
    const auto number = static_cast<size_t>(kind);
    const Recipe& recipe = RECIPES[number < std::size(RECIPES) ? number : 0];
    const std::optional<size_t> preceding = findLastPrecedingLine(lines);
    if (preceding) insertAgentLines(lines, findPlaceBehind(lines, *preceding), recipe.laterAuth);
    insertAgentLines(lines, 0, recipe.top | (preceding ? 0 : recipe.topAuth));
    return lines;
}

Lines ProcessPAMFile(Lines lines) {
    if (std::ranges::any_of(lines, callsAgentModule)) return lines;
    bool changed = false;
    for (std::string& line : lines)
        for (const char* service : {"websm_rlogin", "rlogin", "rsh"})
            changed |= ProcessPAMLine(line, service);
    if (changed) insertAgentLines(lines, 0, MARKER);
    return lines;
}

Lines restorePAMFile(Lines lines) {
    std::erase_if(lines, [](const std::string& line) {
        return hasWordEnding(line, PAM_MODULE_PATH) || hasWord(line, "xrdo") ||
               (isCommentLine(line) && line.find("Velmora") != line.npos);
    });
    return lines;
}

}  // namespace zorv
