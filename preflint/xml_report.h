// The results as an XML document.
#pragma once

#include <string>
#include <string_view>

namespace preflint {

// Writes the reports that come after the last test. False when the XML document was asked for and
// could not be written; standard error says so.
bool finishReport();

std::string xmlReport();
std::string xmlEscape(std::string_view text);

}  // namespace preflint
