// Matches a text against a simple pattern. "?" makes the character or "(group)" before it optional,
// and "*" repeats it zero or more times. Groups don't nest, and a ")" outside a group ends the
// pattern. A "?" or "*" with nothing before it is an ordinary character.
#pragma once

#include <string_view>

constexpr int PATTERN_TEXT_TOO_SHORT = -1;
constexpr int PATTERN_MALFORMED = -2;
constexpr int PATTERN_NO_ARGUMENT = -3;

// Returns how many leading characters of `text` the pattern covers, or one of the negative codes
// above. A full match returns `text.size()`. Don't take the pattern from untrusted input: matching
// can take exponential time.
int MsgPatternMatch(std::string_view text, std::string_view pattern);
