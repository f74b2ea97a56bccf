/*
 * Checks the deadline arithmetic against a clock that moves only when a test moves it, so that
 * remaining times can be compared exactly.
 */
#include "safe/deadline.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

// Installs itself for its own lifetime. Declare it before creating deadlines, since these read the
// clock at once.
class StoppedClock final : public Clock {
public:
    StoppedClock() { replaceClock(this); }
    ~StoppedClock() override { replaceClock(nullptr); }

    Monotonic monotonic() const override { return now; }

    Monotonic now{1h};
};

}  // namespace

TEST(Deadline, Passes) {
    StoppedClock clock;
    const Deadline deadline = Deadline::after(1500us);
    EXPECT_EQ(deadline.remaining(), 1500us);
    EXPECT_EQ(deadline.pollTimeout(), 2);
    EXPECT_FALSE(deadline.hasPassed());

    // Goes 0.5 ms past the end, where the plain difference would be negative.
    clock.now += 2ms;
    EXPECT_EQ(deadline.remaining(), 0us);
    EXPECT_EQ(deadline.pollTimeout(), 0);
    EXPECT_TRUE(deadline.hasPassed());
    EXPECT_TRUE(Deadline::after(-1s).hasPassed());
}

TEST(Deadline, NeverPasses) {
    StoppedClock clock;
    EXPECT_EQ(Deadline::never().pollTimeout(), -1);
    EXPECT_FALSE(Deadline::never().hasPassed());
    EXPECT_TRUE(Deadline::after(std::chrono::nanoseconds::max()).isNever());
    // A time that `poll` can't take whole.
    EXPECT_EQ(Deadline::after(24h * 365).pollTimeout(), INT_MAX);
}

TEST(Deadline, Narrows) {
    StoppedClock clock;
    const Deadline outer = Deadline::after(10s);
    EXPECT_EQ(outer.within(1s).remaining(), 1s);
    // The longer limit must not extend the outer deadline.
    EXPECT_EQ(outer.within(1min), outer);
    EXPECT_EQ(Deadline::never().within(1s).remaining(), 1s);
}
