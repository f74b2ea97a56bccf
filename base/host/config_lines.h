// The lines of the system's configuration files, and what the editors look for in them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// The lines of a file, without their line feeds.
using Lines = std::vector<std::string>;

// Splits a text into lines. The last line need not end with a line feed.
Lines splitLines(std::string_view text);
// Ends every line with a line feed.
std::string joinLines(const Lines& lines);

// Whether the first character that is not white space is "#".
bool isCommentLine(std::string_view line);

// Whether white space or the end of the line follows the first occurrence of `word`.
bool hasWordEnding(std::string_view line, std::string_view word);
// Like `hasWordEnding`, and white space or the start of the line must also precede that occurrence.
bool hasWord(std::string_view line, std::string_view word);

}  // namespace zorv
