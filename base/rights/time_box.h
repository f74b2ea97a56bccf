// A time box says in which hours of the week a role applies: one bit for each hour of local time.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zorv::sam {

inline constexpr size_t TIME_BOX_SIZE = 21;

// The time box that allows every hour.
std::string_view allHours();

// An empty time box allows every hour; one that is too short allows none of those it lacks.
bool timeBoxAllows(std::string_view timeBox, int64_t time);

// The start of the first hour after `time` for which `timeBoxAllows` answers otherwise than for
// `time`. Nothing when it gives one answer all week.
std::optional<int64_t> nextTimeBoxChange(std::string_view timeBox, int64_t time);

}  // namespace zorv::sam
