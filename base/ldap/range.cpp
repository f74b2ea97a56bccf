#include "base/ldap/range.h"

#include <algorithm>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv {

static ValueRange parseRange(std::string_view text) {
    const size_t dash = text.find('-');
    const std::string_view end = dash == text.npos ? "" : text.substr(dash + 1);
    const auto low = parseNumber<uint32_t>(text.substr(0, dash));
    const auto high = parseNumber<uint32_t>(end);
    if (!low || !(high || end == "*"))
        throw BadDataException("bad range of values: " + std::string(text));
    return {*low, high};
}

std::optional<ValueRange> matchAttributeRange(std::string_view wanted, std::string_view returned) {
    const size_t end = std::min(returned.find(';'), returned.size());
    if (!equalNoCase(returned.substr(0, end), wanted)) return std::nullopt;
    constexpr std::string_view RANGE = "range=";
    for (const std::string& option : tokenize(returned.substr(end), ";"))
        if (startsWith(option, RANGE, Case::ignored))
            return parseRange(option.substr(RANGE.size()));
    return ValueRange();
}

std::string rangedAttributeName(std::string_view name, ValueRange range) {
    return std::string(name) + ";range=" + std::to_string(range.low) + "-" +
           (range.high ? std::to_string(*range.high) : "*");
}

}  // namespace zorv
