// The trusts cache: the setting "trusts", from which an agent takes its domain list before it has
// reached a controller.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/domains/domain_list.h"

namespace zorv {

struct CachedTrusts {
    std::vector<DomainInfo> entries{};
    // True when there is at least one entry and no line was skipped as malformed.
    bool complete = false;
};

// Returns the text of the trusts cache, with one line for each entry. Other forests choose these
// names, so an entry whose DN or name contains a separator is left out, and a NetBIOS name or site
// that contains one is written empty.
std::string formatTrustsCache(const std::vector<DomainInfo>& entries);
// Parses the text of the trusts cache. Malformed lines are logged and skipped.
CachedTrusts parseTrustsCache(std::string_view text);

// Saves the entries as the trusts cache. If the file can't be written now, it is written later.
void WriteTrustsCache(const std::vector<DomainInfo>& entries);
// Loads the trusts cache. A missing or unreadable setting counts as empty.
CachedTrusts ReadTrustsCache();

}  // namespace zorv
