// A search from a client of the name service, translated for one zone format.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/cache/categories.h"
#include "base/object/object.h"

namespace zorv {

// A range test on a Unix id. The directory cannot evaluate it, because the id is stored inside a
// text item.
struct RangeTest {
    // "_Uid" or "_Gid".
    std::string rangeAttribute;
    // ">", "<", ">=" or "<="; with any other operator no object passes.
    std::string rangeOperator;
    uint32_t rangeValue = 0;

    friend bool operator==(const RangeTest&, const RangeTest&) = default;
};

struct SchemaSearch {
    // The LDAP filter to send.
    std::string filter;
    DSObjectType objectType{};
    // The tests that the caller must apply to each result, by calling `passesRanges`.
    std::vector<RangeTest> ranges{};
    // The search is for shadow entries or for the entries of a NIS map.
    bool isNisMap = false;
    // The search asks for all users or all groups that have a Unix name.
    bool unixNameIteration = false;
    // False when the search cannot be sent to the directory, as when it asks a NIS map for more
    // than the category. `filter` is then still the client's, and `findByFilter` has to answer it.
    bool transformed = true;

    bool passesRanges(const ADObject& object) const;
};

}  // namespace zorv
