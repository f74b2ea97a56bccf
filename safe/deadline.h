// The moment by which an operation must be over. It is made once, where the operation starts, and
// handed down to every wait inside it.
#pragma once

#include <chrono>

#include "safe/clock.h"

class Deadline final {
public:
    // A length of zero or less has passed at once; one beyond the clock's range never does.
    static Deadline after(std::chrono::nanoseconds length);
    static Deadline never() { return Deadline(Clock::Monotonic::max()); }

    bool isNever() const { return m_end == Clock::Monotonic::max(); }
    bool hasPassed() const { return !isNever() && monotonicNow() >= m_end; }

    // What is left, never negative.
    std::chrono::nanoseconds remaining() const;
    // What is left as `poll` takes it: rounded up to milliseconds, -1 for no limit.
    int pollTimeout() const;

    // This deadline, or the one after `length` when that comes first.
    Deadline within(std::chrono::nanoseconds length) const;

    friend auto operator<=>(const Deadline&, const Deadline&) = default;

private:
    explicit Deadline(Clock::Monotonic end) : m_end(end) {}

    Clock::Monotonic m_end;
};
