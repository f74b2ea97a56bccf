// Ranged attributes. A controller returns at most some 1,500 values of an attribute at a time. It
// names the range that it returns, "member;range=0-1499", and is then asked for
// "member;range=1500-*".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zorv {

struct ValueRange {
    uint64_t low = 0;
    // The index of the last value. Empty, written "*", means "up to the end".
    std::optional<uint64_t> high;

    friend bool operator==(const ValueRange&, const ValueRange&) = default;
};

// The range in the attribute name `returned`, or the whole range when it names none. Returns
// nothing when it is not the attribute `wanted`. Throws BadDataException for a malformed range.
std::optional<ValueRange> matchAttributeRange(std::string_view wanted, std::string_view returned);

// The attribute name that asks for `range`, such as "member;range=1500-*".
std::string rangedAttributeName(std::string_view name, ValueRange range);

}  // namespace zorv
