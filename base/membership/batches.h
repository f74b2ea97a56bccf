// Helpers for asking the directory about many objects in few searches.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"

namespace zorv {

inline void throwIfShuttingDown() {
    if (isShuttingDown()) throw SystemException("shutting down");
}

// A search without paging fails when it has more than 1,000 results, and a former SID can give an
// item a second one.
inline constexpr int LARGEST_BATCH = 500;

// Splits `items` into batches of `quorad.fetch.object.count` items, but at most `LARGEST_BATCH`, or
// of `defaultSize` items when that key is not a positive number. The batches point into `items`.
template <class Item>
std::vector<std::span<const Item>> inBatches(const std::vector<Item>& items,
                                             size_t defaultSize = 100) {
    const int configured = Props().getInt(PN::QUORAD_FETCH_OBJECT_COUNT, 0);
    const size_t size =
        configured > 0 ? static_cast<size_t>(std::min(configured, LARGEST_BATCH)) : defaultSize;
    std::vector<std::span<const Item>> batches;
    for (size_t start = 0; start < items.size(); start += size)
        batches.emplace_back(items.data() + start, std::min(size, items.size() - start));
    return batches;
}

// Returns the LDAP filter that joins `termOf(item)` of all items by "or".
template <class Items, class Term>
std::string anyOf(const Items& items, Term termOf) {
    std::string terms;
    for (const auto& item : items) terms += termOf(item);
    return items.size() > 1 ? "(|" + terms + ")" : terms;
}

}  // namespace zorv
