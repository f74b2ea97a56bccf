#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "base/dns/slots.h"
#include "base/dns/sntp.h"
#include "safe/clock.h"

namespace zorv {

// For tests: the system's clock, which a test can put forward.
class ShiftedClock final : public Clock {
public:
    ShiftedClock() : m_before(replaceClock(this)) {}
    ~ShiftedClock() override { replaceClock(m_before); }

    Monotonic monotonic() const override { return Clock::monotonic() + m_shift.load(); }
    Wall wall() const override { return Clock::wall() + m_shift.load() + m_wallShift.load(); }
    // No time client keeps this host's clock.
    int adjust(timex& query) override { return query.modes ? Clock::adjust(query) : TIME_ERROR; }

    // Lets that much time pass, on both the monotonic and the wall clock.
    void advance(std::chrono::seconds length) { m_shift = m_shift.load() + length; }
    // Sets the wall clock alone, as an administrator would. It runs on from there.
    void setWall(time_t time) {
        m_wallShift = Wall::clock::from_time_t(time) - Clock::wall() - m_shift.load();
    }

private:
    Clock* const m_before;
    std::atomic<std::chrono::nanoseconds> m_shift{};
    std::atomic<std::chrono::nanoseconds> m_wallShift{};
};

// Whether the next `syncIfScheduled` would set the clock, though the last one was just now.
inline bool isTimeWanted() {
    ShiftedClock clock;
    bool isWanted = false;
    domainTimeSlot().fill([&](const std::string&) { return isWanted = true; });
    std::optional<Clock::Monotonic> last = monotonicNow();
    syncIfScheduled(last);
    domainTimeSlot().fill({});
    return isWanted;
}

}  // namespace zorv
