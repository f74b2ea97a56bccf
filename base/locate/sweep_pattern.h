// The time-outs that controllers get to answer the LDAP ping, one for each round of a sweep:
// `dc.fast.sweep.pattern` and `dc.deep.sweep.pattern`.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

namespace zorv {

enum class SweepPattern : uint8_t { fast, deep };

// Reads the pattern from the configuration. Invalid items are logged and left out.
std::vector<std::chrono::nanoseconds> readSweepPattern(SweepPattern pattern);

}  // namespace zorv
