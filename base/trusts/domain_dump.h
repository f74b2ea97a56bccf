// Diagnostic dumps of the domain list.
#pragma once

#include <string>
#include <string_view>

#include "base/domains/domain_list.h"

namespace zorv {

// Writes the list to the log, at DEBUG.
void DumpDomainList(const char* message, const std::string& name, const DomainList& list);

// Returns `header` followed by several lines for each entry. Each of these lines begins with a line
// feed.
std::string DumpDomainListToString(std::string_view header, const DomainList& list);

// Returns the same dump for the agent's current list, with a line feed at the end.
std::string getDomainListText(std::string_view prefix);

}  // namespace zorv
