// The time of the domain.
#pragma once

#include <string>

namespace zorv {

// Sets this host's clock by a time server of the domain. False when that didn't work; the log says
// why.
bool domainSetTime(const std::string& domain);

}  // namespace zorv
