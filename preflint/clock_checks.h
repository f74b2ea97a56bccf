// Whether this host and the controllers have the same time.
#pragma once

#include <ctime>
#include <string>
#include <vector>

#include "preflint/background.h"

namespace preflint {

// This host's clock against that of the chosen controller.
void checkClock();

struct ClockReading {
    // The controller's time minus this host's.
    time_t offset = 0;
    // Why there is none.
    std::string failure{};
};
struct DcClock {
    std::string host;
    Background<ClockReading> reading;
};
using DcClocks = std::vector<DcClock>;

// Asks all controllers of the domain; none when there are too many for that.
DcClocks beginReadingClocks();
// Compares them with each other.
void checkDcClocks(const DcClocks& clocks);

}  // namespace preflint
