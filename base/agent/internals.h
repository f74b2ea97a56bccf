// The agent's connections, for people to read.
#pragma once

#include <string>

namespace zorv {

// A line for each binding, and one for the NETLOGON secure channel.
std::string dumpInternals();

}  // namespace zorv
