// Logging on as this computer.
#pragma once

#include <string>

namespace zorv {

// The cache with a valid ticket of this computer's account. If there was none it is new, and a
// controller of the joined domain has accepted it. Throws what `ADBinding::connect` and
// `getMachineCredsToCCache` do.
std::string bindWithMachineCredentials();

}  // namespace zorv
