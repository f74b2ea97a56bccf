// What the agent tells administrators about itself, on the host's computer object.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// What is empty is not reported. The two sites are reported only together.
struct ComputerStatus {
    std::string currentDC{};
    std::string connector{};
    std::string preferredSite{};
    std::string subnetSite{};
};

// Returns false when the status could not be written; the log says why. A command-line agent
// writes nothing.
bool updateInfo2ComputerObject(const ComputerStatus& status);

// The part "5 days, 3:02" of what `uptime` prints; the whole output when it has another form.
std::string extractUpTime(std::string_view output);

}  // namespace zorv
