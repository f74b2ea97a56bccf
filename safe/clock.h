// The clock through which all code reads and sets the time, so that tests can replace it.
#pragma once

#include <sys/time.h>
#include <sys/timex.h>

#include <chrono>

class Clock {
public:
    using Monotonic = std::chrono::steady_clock::time_point;
    using Wall = std::chrono::system_clock::time_point;

    virtual ~Clock() = default;

    // The time for intervals, deadlines and queues. It never goes back.
    virtual Monotonic monotonic() const;
    // The time of day, for storing and showing. The administrator or a time server may move it.
    virtual Wall wall() const;

    // `settimeofday` and `ntp_adjtime`. Both return -1 with errno on failure.
    virtual int step(const timeval& time);
    virtual int adjust(timex& adjustment);
};

Clock& theClock();

// Installs another clock and returns the previous replacement; null restores the system's clock.
// Only for tests, which must call it before they start threads.
Clock* replaceClock(Clock* clock);

inline Clock::Monotonic monotonicNow() { return theClock().monotonic(); }
inline Clock::Wall wallNow() { return theClock().wall(); }
inline time_t wallSeconds() { return Clock::Wall::clock::to_time_t(wallNow()); }
