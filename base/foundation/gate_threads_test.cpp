#include "base/foundation/gate.h"

#include <gtest/gtest.h>

#include <future>
#include <vector>

#include "base/foundation/exception.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

TEST(Gate, RefusesTheThreadInsideAtOnceAndOthersAtTheirDeadline) {
    Gate gate("loading");
    Gate::Pass pass = gate.enter(Deadline::never());
    EXPECT_THROW(std::ignore = gate.enter(Deadline::never()), TryAgainException);
    EXPECT_FALSE(gate.tryEnter());
    auto late = std::async(std::launch::async, [&] { gate.waitUntilFree(Deadline::after(10ms)); });
    EXPECT_THROW(late.get(), TimeoutException);
    pass.reset();
    EXPECT_TRUE(gate.enter(Deadline::after(0s)));
}

TEST(Gate, LetsOneThreadInAtATime) {
    Gate gate("counting");
    int count = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                const Gate::Pass pass = gate.enter(Deadline::never());
                ++count;
            }
        });
    }
    threads.clear();
    EXPECT_EQ(count, 4000);
}

}  // namespace
}  // namespace zorv
