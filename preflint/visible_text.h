// Text from outside, made fit for terminals and reports.
#pragma once

#include <string>
#include <string_view>

namespace preflint {

// The text with control characters, and bytes that are no UTF-8, as "\1b". Line ends and tabs stay.
std::string visibleText(std::string_view text);

}  // namespace preflint
