// A name-service search, put into the terms of one zone format.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/cache/categories.h"
#include "base/object/object.h"

namespace zorv {

// A comparison of Unix ids that the directory cannot make, since it keeps them inside texts.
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
    // What the caller still has to test of each object that is found, with `passesRanges`.
    std::vector<RangeTest> ranges{};
    // The search is for shadow entries or for the entries of a NIS map.
    bool isNisMap = false;
    // The search asks for all users or all groups that have a Unix name.
    bool unixNameIteration = false;
    // False for a search in a NIS map that asks for more than the category: `filter` is then still
    // in the name service's terms, and the map's own look-ups have to answer it.
    bool transformed = true;

    bool passesRanges(const ADObject& object) const;
};

}  // namespace zorv
