#pragma once

#include <atomic>

#include "safe/clock.h"

namespace zorv {

// For tests: the system's clock, which a test can put forward.
class ShiftedClock final : public Clock {
public:
    ShiftedClock() : m_before(replaceClock(this)) {}
    ~ShiftedClock() override { replaceClock(m_before); }

    Monotonic monotonic() const override { return Clock::monotonic() + m_shift.load(); }
    void advance(std::chrono::seconds length) { m_shift = m_shift.load() + length; }

private:
    Clock* const m_before;
    std::atomic<std::chrono::nanoseconds> m_shift{};
};

}  // namespace zorv
