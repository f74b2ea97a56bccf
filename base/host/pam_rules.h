// The rules of a PAM file. Rules are put in and taken out here, so that a control such as
// "[success=2 default=ignore]" still jumps to the same rule as before.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/host/config_lines.h"

namespace zorv {

// The `stack` of a rule that takes in the rules of another file for every stack.
inline constexpr char INCLUDE_ALL[] = "@include";

struct PamRule {
    // The rule's lines are those from `first` up to, but not including, `end`. There are several
    // when a backslash continues a line.
    size_t first = 0, end = 0;
    // "auth", "account", "session", "password" or `INCLUDE_ALL`. In /etc/pam.conf the name of the
    // service precedes it.
    std::string stack;
    // Such as "required" or "[success=1 default=ignore]". Empty for `INCLUDE_ALL`.
    std::string control;
    // The module, or the included file, with its arguments.
    std::string module;

    bool isIn(std::string_view otherStack) const {
        return stack == otherStack || stack == INCLUDE_ALL;
    }
    // Whether the rules of another file stand in this rule's place.
    bool isInclude() const;
    // Whether the module is another file, whose rules may also be a stack of their own.
    bool leadsToFile() const;
};

std::vector<PamRule> readPamRules(const Lines& lines);

// What libpam does when the rule's module returns `result`, such as "success" or "auth_err": "ok",
// "done", "ignore", "bad", "die", or the number of rules that are jumped over.
std::string actionFor(const PamRule& rule, std::string_view result);
// The most rules of its stack that the rule jumps over.
size_t longestJump(const PamRule& rule);

// Inserts lines with rules in front of the line `position`, which must not be within a rule. Jumps
// over that place become longer.
void insertPamRules(Lines& lines, size_t position, const Lines& added);
// Removes rules with all their lines. Jumps over them become shorter.
void removePamRules(Lines& lines, const std::function<bool(const PamRule&)>& isRemoved);

}  // namespace zorv
