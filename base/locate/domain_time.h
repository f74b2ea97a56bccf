// Time synchronization with the domain.
#pragma once

#include <string>

namespace zorv {

// Sets this host's clock from a time server of `domain`. Logs the reason and returns false when
// that fails.
bool domainSetTime(const std::string& domain);

}  // namespace zorv
