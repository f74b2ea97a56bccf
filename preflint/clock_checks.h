// The checks that this host's clock and the controllers' clocks agree.
#pragma once

#include <ctime>
#include <string>
#include <vector>

#include "preflint/background.h"

namespace preflint {

// The test TIME: compares this host's clock with that of `settings().selectedDc`.
void checkClock();

struct ClockReading {
    // This host's time and the controller's at one moment.
    time_t here = 0;
    time_t there = 0;
    // Why the controller's time could not be read; empty when it was read.
    std::string failure{};
};
struct DcClock {
    std::string host;
    Background<ClockReading> reading;
};
using DcClocks = std::vector<DcClock>;

// Starts asking every controller of the domain for its time. Returns an empty list with -N, and
// when the domain has `dcLimit` controllers or more.
DcClocks beginReadingClocks();
// The test ADSYNC: compares the controllers' clocks with each other.
void checkDcClocks(const DcClocks& clocks);

}  // namespace preflint
