// A time box says in which hours of the week a role applies: one bit for each hour of local time.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zorv::sam {

inline constexpr size_t TIME_BOX_SIZE = 21;

// Returns the time box that allows every hour.
std::string_view allHours();

// Returns whether the time box allows the hour of `time`. An empty time box allows every hour; a
// truncated one forbids the hours that it does not cover.
bool timeBoxAllows(std::string_view timeBox, int64_t time);

// Returns the start of the first hour after `time` at which the result of `timeBoxAllows` changes,
// or nothing when it is the same all week.
std::optional<int64_t> nextTimeBoxChange(std::string_view timeBox, int64_t time);

}  // namespace zorv::sam
