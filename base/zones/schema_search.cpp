#include "base/zones/schema_search.h"

#include <algorithm>

#include "base/object/unix_id.h"

namespace zorv {

static bool passes(const RangeTest& test, const ADObject& object) {
    const auto id = getUnixId(object, test.rangeAttribute);
    if (!id) return false;
    if (test.rangeOperator == ">") return *id > test.rangeValue;
    if (test.rangeOperator == "<") return *id < test.rangeValue;
    if (test.rangeOperator == ">=") return *id >= test.rangeValue;
    return test.rangeOperator == "<=" && *id <= test.rangeValue;
}

bool SchemaSearch::passesRanges(const ADObject& object) const {
    return std::ranges::all_of(ranges, [&](const RangeTest& test) { return passes(test, object); });
}

}  // namespace zorv
