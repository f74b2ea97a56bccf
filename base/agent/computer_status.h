// The status that the agent writes on the host's computer object, for administrators to see.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// An empty field is not written. The two sites are written only when both are given.
struct ComputerStatus {
    std::string currentDC{};
    std::string connector{};
    std::string preferredSite{};
    std::string subnetSite{};
};

// Writes `status` into the zone data of the host's computer object. Logs the reason and returns
// false when that fails. In a command-line agent it writes nothing and returns true.
bool updateInfo2ComputerObject(const ComputerStatus& status);

// Extracts the up time, such as "5 days, 3:02", from the output of `uptime`. Returns the whole
// output when it has an unknown form.
std::string extractUpTime(std::string_view output);

}  // namespace zorv
