// The setting "trusts", from which an agent takes its domain list before it reaches a controller.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/domains/domain_list.h"

namespace zorv {

struct CachedTrusts {
    std::vector<DomainInfo> entries{};
    // Whether there is an entry, and no line had to be skipped.
    bool complete = false;
};

// One line an entry. An entry whose DN or name has a separator in it is left out, and so is such a
// NetBIOS name or site, since these come from other forests.
std::string formatTrustsCache(const std::vector<DomainInfo>& entries);
// Malformed lines are logged and skipped.
CachedTrusts parseTrustsCache(std::string_view text);

// A file that can't be written now is written later.
void WriteTrustsCache(const std::vector<DomainInfo>& entries);
// A setting that is missing or unreadable counts as empty.
CachedTrusts ReadTrustsCache();

}  // namespace zorv
