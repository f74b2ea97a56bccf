// How long controllers get to answer: round after round a little longer.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

namespace zorv {

enum class SweepPattern : uint8_t { fast, deep };

std::vector<std::chrono::nanoseconds> readSweepPattern(SweepPattern pattern);

}  // namespace zorv
