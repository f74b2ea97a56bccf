// A correction for servers that report all file times with today's daylight-saving offset.
#pragma once

#include <ctime>
#include <stdexcept>

#include "safe/clock.h"

namespace zorv {

// Returns the daylight-saving offset at `time` minus the offset that holds now, in seconds: -3600,
// 0 or 3600. Add it before `unixTimeToFileTime`, and subtract it after `fileTimeToUnixTime`. Throws
// std::out_of_range when `time` can't be converted to a date.
inline int dstOffset(time_t time) {
    const auto shiftAt = [](time_t moment) {
        tm local{};
        if (!localtime_r(&moment, &local)) throw std::out_of_range("localtime EOVERFLOW?");
        return local.tm_isdst > 0 ? 3600 : 0;
    };
    return shiftAt(time) - shiftAt(wallSeconds());
}

}  // namespace zorv
