// For servers that show the times of files in the daylight-saving time that holds now.
#pragma once

#include <ctime>
#include <stdexcept>

#include "safe/clock.h"

namespace zorv {

// By how many seconds local time was ahead at `time` of where it is now: -3600, 0 or 3600. Add it
// before `unixTimeToFileTime`, and subtract it after `fileTimeToUnixTime`. Throws std::out_of_range
// for a time that has no date.
inline int dstOffset(time_t time) {
    const auto shiftAt = [](time_t moment) {
        tm local{};
        if (!localtime_r(&moment, &local)) throw std::out_of_range("localtime EOVERFLOW?");
        return local.tm_isdst > 0 ? 3600 : 0;
    };
    return shiftAt(time) - shiftAt(wallSeconds());
}

}  // namespace zorv
