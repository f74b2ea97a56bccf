// Makes untrusted text safe to print on a terminal or in a report.
#pragma once

#include <string>
#include <string_view>

namespace preflint {

// Returns `text` with control characters and invalid UTF-8 bytes written in hexadecimal, as "\1b".
// Line feeds and tabs are kept.
std::string visibleText(std::string_view text);

}  // namespace preflint
