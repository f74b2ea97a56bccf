// The clock of the product: everything that asks for the time, or sets it, does so here.
#pragma once

#include <sys/time.h>
#include <sys/timex.h>

#include <chrono>

class Clock {
public:
    using Monotonic = std::chrono::steady_clock::time_point;
    using Wall = std::chrono::system_clock::time_point;

    virtual ~Clock() = default;

    // For intervals, deadlines and queues. Never goes back.
    virtual Monotonic monotonic() const;
    // To be stored or shown; the administrator or a time server may move it.
    virtual Wall wall() const;

    // The system calls behind setting the time. Both return -1 with errno on failure.
    virtual int step(const timeval& time);
    virtual int adjust(timex& adjustment);
};

Clock& theClock();

// Puts another clock in place and returns the one before; null brings back the system's.
// For tests, before they start threads.
Clock* replaceClock(Clock* clock);

inline Clock::Monotonic monotonicNow() { return theClock().monotonic(); }
inline Clock::Wall wallNow() { return theClock().wall(); }
inline time_t wallSeconds() { return Clock::Wall::clock::to_time_t(wallNow()); }
