// The moment by which an operation must be over. Create it once, where the operation starts, and
// pass it down to every wait inside.
#pragma once

#include <chrono>

#include "safe/clock.h"

class Deadline final {
public:
    // The deadline `length` from now. With zero or less it has passed at once; with a length beyond
    // the clock's range it never passes.
    static Deadline after(std::chrono::nanoseconds length);
    static Deadline never() { return Deadline(Clock::Monotonic::max()); }

    bool isNever() const { return m_end == Clock::Monotonic::max(); }
    bool hasPassed() const { return !isNever() && monotonicNow() >= m_end; }

    // The time that is left; never negative.
    std::chrono::nanoseconds remaining() const;
    // The time that is left as `poll` takes it: milliseconds, rounded up, or -1 for no limit.
    int pollTimeout() const;

    // The earlier of this deadline and `length` from now.
    Deadline within(std::chrono::nanoseconds length) const;

    friend auto operator<=>(const Deadline&, const Deadline&) = default;

private:
    explicit Deadline(Clock::Monotonic end) : m_end(end) {}

    Clock::Monotonic m_end;
};
