// Simple patterns over a text. "?" makes the character or the "(group)" before it optional, "*"
// lets it come any number of times, also not at all. Groups don't nest, and a ")" outside of one
// ends the pattern; a "?" or "*" with nothing before it stands for itself.
#pragma once

#include <string_view>

constexpr int PATTERN_TEXT_TOO_SHORT = -1;
constexpr int PATTERN_MALFORMED = -2;
constexpr int PATTERN_NO_ARGUMENT = -3;

// How many characters at the start of the text the pattern covers: all of them for a full match.
// For patterns that the program itself holds, since a bad one can take very long.
int MsgPatternMatch(std::string_view text, std::string_view pattern);
