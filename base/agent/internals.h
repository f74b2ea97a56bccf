// A diagnostic dump of the agent's connections.
#pragma once

#include <string>

namespace zorv {

// Returns a text with a line for each binding and a line for the NETLOGON secure channel.
std::string dumpInternals();

}  // namespace zorv
