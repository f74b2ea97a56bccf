// The domain list for people to read.
#pragma once

#include <string>
#include <string_view>

#include "base/domains/domain_list.h"

namespace zorv {

// Writes the list to the log, at DEBUG.
void DumpDomainList(const char* message, const std::string& name, const DomainList& list);

// The header, and then some lines for each entry, each with a line feed in front.
std::string DumpDomainListToString(std::string_view header, const DomainList& list);

// The same for the agent's list, with a line feed at the end.
std::string getDomainListText(std::string_view prefix);

}  // namespace zorv
