// One rule of a PAM service file.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace smartcard {

// The comment that follows every rule that cardrig has written.
inline constexpr std::string_view PAM_MARKER = "# LINE ADDED BY CARDRIG - PLEASE DO NOT REMOVE";

struct PAMLine {
    // Parses one line, and never fails: missing fields stay empty. A comment at the end is dropped.
    explicit PAMLine(std::string_view text);

    // The rule with tabs between its parts and a blank after each argument.
    std::string print() const;
    // Turns this rule into `other`, but keeps this rule's arguments. The arguments of `other` are
    // appended unless this rule has all of them already.
    void apply(const PAMLine& other);
    // Turns this rule into `other`, but keeps this rule's arguments that `other` doesn't have.
    void unapply(const PAMLine& other);

    bool operator==(const PAMLine&) const = default;

    std::string type;
    // A keyword, or a whole group in brackets.
    std::string control;
    std::string module;
    std::vector<std::string> args;
};

// Whether "#" is the first character that is neither a blank nor a tab.
bool isCommentLine(std::string_view line);
// Whether the line is neither blank nor a comment.
bool isRuleLine(std::string_view line);

}  // namespace smartcard
