#include "base/host/pam_config.h"

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/foundation/version.h"
#include "base/host/pam_rules.h"

namespace zorv {

namespace {

LogCategory logger("util.configfiles");

// The agent's lines as bits, in the order in which they are written.
enum AgentLine : unsigned {
    MARKER = 1 << 0,
    WARNING = 1 << 8,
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

// Modules that refuse a user whom only the agent knows.
constexpr std::string_view PASSWORD_MODULES[] = {"pam_unix", "pam_unix2", "pam_sss",
                                                 "pam_ldap", "pam_krb5",  "pam_winbind"};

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
    if (wanted & WARNING)
        added.push_back(
            "# Velmora Halvard: pam_unix jumps over the next line. Leave the domain before you "
            "change either, or everybody may be locked out.");
    for (const ModuleLine& line : MODULE_LINES)
        if (wanted & line.bit)
            added.push_back(
                VS("%-11s%-15s%s%s", line.type, line.control, PAM_MODULE_PATH, line.arguments));
    insertPamRules(lines, position, added);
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

bool checksPassword(const PamRule& rule) {
    return std::ranges::any_of(PASSWORD_MODULES, [&](std::string_view module) {
        return namesModule(rule.module, module);
    });
}

// Returns whether the rule can refuse a user for whom its module returns `result`.
bool canRefuse(const PamRule& rule, std::string_view result) {
    const std::string action = actionFor(rule, result);
    return action != "ignore" && action != "ok" && action != "done";
}

bool mustPrecede(const PamRule& rule) {
    const ValueListPtr modules =
        Props().getValueList(PN::PAM_CONFIG_PRECEDING_AUTHLIBS, DEFAULT_PRECEDING_AUTHLIBS);
    return std::ranges::any_of(
        *modules, [&](const std::string& module) { return namesModule(rule.module, module); });
}

// Tells for each auth rule whether a login comes to it when every password module returns `result`.
// Up to the first of those modules, every rule counts.
std::vector<bool> findReachedRules(const std::vector<PamRule>& rules, std::string_view result) {
    const size_t first = std::ranges::find_if(rules, checksPassword) - rules.begin();
    std::vector<bool> reached(rules.size());
    std::fill_n(reached.begin(), std::min(first + 1, rules.size()), true);
    // In Debian's packages, modules such as pam_fprintd lead whom they know to the same rule as the
    // first password module does. Directory users are unknown to them. A list that must precede
    // ours is different, and so are pam_succeed_if and pam_access: they may name such users.
    const auto admitsLikeFirst = [&](size_t i) {
        const size_t jump = longestJump(rules[i]);
        return jump && i + jump == first + longestJump(rules[first]) && !mustPrecede(rules[i]) &&
               !namesModule(rules[i].module, "pam_succeed_if") &&
               !namesModule(rules[i].module, "pam_access") &&
               actionFor(rules[i], "auth_err") == "ignore";
    };
    for (size_t i = first; i < rules.size(); ++i) {
        if (!reached[i]) continue;
        std::vector<std::string_view> results = {"success", "auth_err"};
        if (checksPassword(rules[i]) || admitsLikeFirst(i)) results = {result};
        if (namesModule(rules[i].module, "pam_deny")) results = {"auth_err"};
        for (const std::string_view each : results) {
            const std::string action = actionFor(rules[i], each);
            const bool goesOn = action == "ok" || action == "ignore" || action == "reset";
            const auto jump = goesOn ? 0 : parseNumber<size_t>(action);
            if (jump && *jump < rules.size() - i - 1) reached[i + 1 + *jump] = true;
        }
    }
    return reached;
}

// The number of auth rules up to the last one that must precede ours; 0 when there is none.
//
// A directory user has to get there. So a module behind the refusal of all whom the password
// modules don't know counts only if it can refuse somebody: then no place is right.
size_t countPrecedingRules(const std::vector<PamRule>& rules) {
    const std::vector<bool> reachedByOthers = findReachedRules(rules, "user_unknown"),
                            reachedByLocalUsers = findReachedRules(rules, "success");
    size_t count = 0;
    for (size_t i = 0; i < rules.size(); ++i) {
        if (!mustPrecede(rules[i])) continue;
        if (reachedByOthers[i])
            count = i + 1;
        else if (reachedByLocalUsers[i] && canRefuse(rules[i], "auth_err"))
            throw ConfFileException("directory users would either not reach the auth rule \"" +
                                    rules[i].module + "\" or get past it");
    }
    return count;
}

// The number of auth rules ahead of ours. Where one of the preceding rules jumps further, ours go
// behind the rules that it jumps over, so that they hold for everybody. But they stay ahead of the
// rules that ask for a password: whoever jumps over those needs none.
size_t countRulesAhead(const std::vector<PamRule>& rules, size_t preceding) {
    size_t ahead = 0;
    for (size_t skipped = 0; ahead < rules.size(); ++ahead) {
        const PamRule& rule = rules[ahead];
        const bool asksForPassword = checksPassword(rule) || rule.leadsToFile();
        if (ahead >= preceding && (!skipped || asksForPassword)) break;
        skipped = std::max(skipped ? skipped - 1 : 0, longestJump(rule));
    }
    return ahead;
}

// Whether the rule refuses everybody, as pam_deny does, or counts a failed login for everybody.
bool isRefusal(const PamRule& rule) {
    if (namesModule(rule.module, "pam_faillock") && hasWord(rule.module, "authfail")) return true;
    if (namesModule(rule.module, "pam_deny")) return canRefuse(rule, "auth_err");
    return actionFor(rule, "success") == "die" && actionFor(rule, "ignore") == "die" &&
           actionFor(rule, "auth_err") == "die";
}

// Whether the rule ignores or jumps `count` rules for each result that it names.
bool onlyJumps(const PamRule& rule, size_t count) {
    const std::vector<std::string> words = tokenize(rule.control, "[]= \t");
    for (size_t i = 1; i < words.size(); i += 2)
        if (words[i] != "ignore" && words[i] != std::to_string(count)) return false;
    return true;
}

// In Debian's layout, pam_unix jumps over a refusal to our place, which has `ahead` rules ahead of
// it. Where nothing else leads there, all directory users end at that refusal. Returns its index;
// 0 when other rules decide who comes to our place, or when no module that must precede ours
// stands between pam_unix, the rule `unixRule`, and the refusal.
size_t findRefusal(const std::vector<PamRule>& rules, size_t unixRule, size_t preceding,
                   size_t ahead) {
    if (unixRule >= ahead || !namesModule(rules[unixRule].module, "pam_unix")) return 0;
    const size_t distance = ahead - unixRule - 1;
    if (longestJump(rules[unixRule]) != distance || !onlyJumps(rules[unixRule], distance) ||
        actionFor(rules[unixRule], "auth_err") != "ignore" || mustPrecede(rules[unixRule]))
        return 0;
    for (size_t i = 0; i < ahead; ++i) {
        if (i == unixRule) continue;
        if (i > unixRule && isRefusal(rules[i])) return i < preceding ? 0 : i;
        const size_t jump = longestJump(rules[i]);
        const bool leadsPastUnix = jump && i + jump >= unixRule;
        if (checksPassword(rules[i]) || rules[i].leadsToFile() || leadsPastUnix) return 0;
    }
    return 0;
}

// Throws ConfFileException when a rule of the agent also refuses users whom the agent doesn't know.
// Without it the other rules might let them in with any password.
void checkRemoval(const PamRule& rule) {
    const bool refusesOthers = rule.stack.ends_with("auth") && !hasWord(rule.module, "deny") &&
                               canRefuse(rule, "user_unknown");
    if (refusesOthers)
        throw ConfFileException("it may need the rule \"" + rule.stack + " " + rule.control + " " +
                                rule.module + "\" to refuse users");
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

Lines ProcessPAM_D_File(Lines lines, PamFileKind kind, const std::function<bool()>& isJumpedInto) {
    if (std::ranges::any_of(lines, callsAgentModule)) return lines;
    const auto number = static_cast<size_t>(kind);
    const Recipe& recipe = RECIPES[number < std::size(RECIPES) ? number : 0];
    std::vector<PamRule> rules = readPamRules(lines);
    std::erase_if(rules, [](const PamRule& rule) { return !rule.isIn("auth"); });
    const size_t preceding = recipe.laterAuth ? countPrecedingRules(rules) : 0;
    size_t ahead = preceding ? countRulesAhead(rules, preceding) : 0;
    const size_t first = std::ranges::find_if(rules, checksPassword) - rules.begin();
    size_t refusal = findRefusal(rules, first, preceding, ahead);
    if (refusal && isJumpedInto()) refusal = 0;
    // Modules such as pam_mount refuse nobody, so ours can go ahead of pam_unix. There no jump
    // leads over them, which would be too long once somebody deletes our lines by hand.
    const auto isOptional = [](const PamRule& rule) {
        return equalNoCase(rule.control, "optional");
    };
    if (refusal && std::all_of(rules.begin() + first + 1, rules.begin() + refusal, isOptional)) {
        ahead = first;
        refusal = 0;
    }
    if (ahead) insertAgentLines(lines, rules[ahead - 1].end, recipe.laterAuth);
    // A pam_deny that ends the login also refuses whom the agent refuses, so one rule is enough.
    // A pam_faillock would count wrong passwords there, and nothing would reset the count.
    if (refusal && namesModule(rules[refusal].module, "pam_deny") &&
        actionFor(rules[refusal], "auth_err") == "die")
        insertAgentLines(lines, rules[refusal - 1].end, (recipe.laterAuth | WARNING) & ~AUTH_DENY);
    insertAgentLines(lines, 0, recipe.top | (ahead ? 0 : recipe.topAuth));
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

Lines restorePAMFile(Lines lines, const std::optional<Lines>& backup) {
    std::vector<std::string> original;
    if (backup)
        for (const PamRule& rule : readPamRules(*backup)) original.push_back(rule.module);
    removePamRules(lines, [&](const PamRule& rule) {
        if (hasWordEnding(rule.module, PAM_MODULE_PATH)) {
            checkRemoval(rule);
            return true;
        }
        return hasWord(rule.module, "xrdo") && backup && longestJump(rule) == 0 &&
               !listContains(original, rule.module, Case::exact);
    });
    std::erase_if(lines, [](const std::string& line) {
        return isCommentLine(line) &&
               (hasWordEnding(line, PAM_MODULE_PATH) || line.find("Velmora") != line.npos);
    });
    return lines;
}

}  // namespace zorv
