// The results as an XML document.
#pragma once

#include <string>
#include <string_view>

namespace preflint {

// Writes the XML report if -x asked for it, and prints the text report if it was deferred. Returns
// false, with a message on standard error, when the XML report could not be written.
bool finishReport();

// Returns the XML document for the host and all finished tests.
std::string xmlReport();
// Escapes `text` for use as an attribute value.
std::string xmlEscape(std::string_view text);

}  // namespace preflint
