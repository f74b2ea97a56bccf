#include "safe/clock.h"

#include <atomic>
#include <new>

namespace {

std::atomic<Clock*> replacement{nullptr};

// Lives in static storage and is never destroyed: code asks for the time while the program exits.
Clock& systemClock() {
    alignas(Clock) static char storage[sizeof(Clock)];
    static Clock* clock = new (storage) Clock;
    return *clock;
}

}  // namespace

Clock::Monotonic Clock::monotonic() const { return std::chrono::steady_clock::now(); }

Clock::Wall Clock::wall() const { return std::chrono::system_clock::now(); }

int Clock::step(const timeval& time) { return settimeofday(&time, nullptr); }

int Clock::adjust(timex& adjustment) { return ntp_adjtime(&adjustment); }

Clock& theClock() {
    Clock* clock = replacement.load(std::memory_order_acquire);
    return clock ? *clock : systemClock();
}

Clock* replaceClock(Clock* clock) { return replacement.exchange(clock); }
