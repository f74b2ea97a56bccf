// Windows file times, which count units of 100 nanoseconds since 1601-01-01 UTC. The directory,
// PACs and SMB all tell the time that way.
#pragma once

#include <cstdint>
#include <limits>

namespace zorv {

inline constexpr int64_t FILE_TIME_UNITS_PER_SECOND = 10'000'000;
inline constexpr int64_t SECONDS_FROM_1601_TO_1970 = 11'644'473'600;
// The file time that a controller gives for an event that never comes.
inline constexpr int64_t FILE_TIME_NEVER = std::numeric_limits<int64_t>::max();

// Whether `fileTime` stands for "never" or "not set" where a moment is expected: 0, -1 and
// FILE_TIME_NEVER do. The conversions below give these values no special meaning.
constexpr bool isNeverFileTime(int64_t fileTime) {
    return fileTime == 0 || fileTime == -1 || fileTime == FILE_TIME_NEVER;
}

// Converts a file time to seconds since 1970; fractions of a second are dropped.
constexpr int64_t fileTimeToUnixTime(int64_t fileTime) {
    return fileTime / FILE_TIME_UNITS_PER_SECOND - SECONDS_FROM_1601_TO_1970;
}

// Converts seconds since 1970 to a file time. A time before 1601 gives 0, and a time beyond the
// range of file times gives FILE_TIME_NEVER.
constexpr int64_t unixTimeToFileTime(int64_t unixTime) {
    if (unixTime < -SECONDS_FROM_1601_TO_1970) return 0;
    if (unixTime > fileTimeToUnixTime(FILE_TIME_NEVER)) return FILE_TIME_NEVER;
    return (unixTime + SECONDS_FROM_1601_TO_1970) * FILE_TIME_UNITS_PER_SECOND;
}

}  // namespace zorv
