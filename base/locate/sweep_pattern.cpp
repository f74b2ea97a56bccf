#include "base/locate/sweep_pattern.h"

#include <charconv>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

static LogCategory logger("network.state");

std::vector<std::chrono::nanoseconds> readSweepPattern(SweepPattern pattern) {
    const ValueListPtr items =
        pattern == SweepPattern::deep
            ? Props().getValueList(PN::DC_DEEP_SWEEP_PATTERN, "1.0, 2.0, 5.0, 10.0")
            : Props().getValueList(PN::DC_FAST_SWEEP_PATTERN, "0.1, 0.5, 1.0, 2.0");
    std::vector<std::chrono::nanoseconds> timeouts;
    for (const std::string& item : *items) {
        double seconds = 0;
        std::from_chars(item.data(), item.data() + item.size(), seconds);
        constexpr double LONGEST = 3600;
        if (!(seconds > 0 && seconds <= LONGEST)) {
            LOG(logger, WARN, "Invalid sweep timer value %s", item.c_str());
            continue;
        }
        timeouts.push_back(std::chrono::duration_cast<std::chrono::nanoseconds>(
            std::chrono::duration<double>(seconds)));
    }
    return timeouts;
}

}  // namespace zorv
