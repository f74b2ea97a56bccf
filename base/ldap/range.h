// Controllers give at most some 1,500 values of an attribute at a time. They name the part that
// they give, "member;range=0-1499", and are asked for the next one, "member;range=1500-*".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zorv {

struct ValueRange {
    uint64_t low = 0;
    // None, written "*", is the end of all values.
    std::optional<uint64_t> high;

    friend bool operator==(const ValueRange&, const ValueRange&) = default;
};

// Whether `returned` is the wanted attribute, and which part of it. Throws BadDataException when
// the part can't be read.
std::optional<ValueRange> matchAttributeRange(std::string_view wanted, std::string_view returned);

std::string rangedAttributeName(std::string_view name, ValueRange range);

}  // namespace zorv
