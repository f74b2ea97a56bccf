// Asks the directory about many objects with few searches.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/locate/exclusions.h"

namespace zorv {

inline void throwIfShuttingDown() {
    if (isShuttingDown()) throw SystemException("shutting down");
}

// Cuts `items` into pieces of `quorad.fetch.object.count`, or of `defaultSize` when that key gives
// no positive number. The pieces point into `items`.
template <class Item>
std::vector<std::span<const Item>> inBatches(const std::vector<Item>& items,
                                             size_t defaultSize = 100) {
    const int configured = Props().getInt(PN::QUORAD_FETCH_OBJECT_COUNT, 0);
    const size_t size = configured > 0 ? static_cast<size_t>(configured) : defaultSize;
    std::vector<std::span<const Item>> batches;
    for (size_t start = 0; start < items.size(); start += size)
        batches.emplace_back(items.data() + start, std::min(size, items.size() - start));
    return batches;
}

// The filter that matches when the filter `termOf` of any of the items does.
template <class Items, class Term>
std::string anyOf(const Items& items, Term termOf) {
    std::string terms;
    for (const auto& item : items) terms += termOf(item);
    return items.size() > 1 ? "(|" + terms + ")" : terms;
}

// Whether the configuration leaves the members from this domain out of all groups.
inline bool ignoresMembersFrom(std::string_view domain) {
    return Props().getBool(PN::QUORAD_GROUP_IGNORE_BLOCKED_DOMAIN_MEMBERS, false) &&
           isDomainBlocked(domain);
}

}  // namespace zorv
