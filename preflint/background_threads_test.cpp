/*
 * Checks that probes which run in parallel and end in a mixed order still report in the order in
 * which their results are taken, and that only a limited number of them is begun ahead.
 */
#include "preflint/background.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/foundation/text.h"

namespace preflint {
namespace {

TEST(Background, TellsInTheOrderInWhichItIsAsked) {
    testing::internal::CaptureStderr();
    std::vector<int> numbers{3, 1, 2, 0, 5, 4, 9, 8, 7, 6, 10, 11};
    std::vector<int*> items;
    for (int& number : numbers) items.push_back(&number);
    std::atomic<int> begun{0};
    const auto begin = [&](int& number) {
        ++begun;
        // Lives only while the work is created, yet the expected lines are indented, because
        // Background remembers the creator's indentation.
        const Indentation deeper;
        return Background<int>([number] {
            diagLine("%d", number);
            std::this_thread::sleep_for(std::chrono::milliseconds(number));
            diagMore(" is done\n");
            return 10 * number;
        });
    };
    WorkAhead work(items, begin);
    std::string expected;
    for (const int& number : numbers) {
        diagLine("%d:\n", number);
        EXPECT_EQ(work.next().get(), 10 * number);
        expected += zorv::VS("%d:\n    %d is done\n", number, number);
        // The index follows from the address, as the loop variable refers into the vector. At
        // index 0 ten are begun, at index 1 eleven, and from index 2 on all 12.
        const int position = static_cast<int>(&number - numbers.data());
        // Some way ahead, but not all at once.
        EXPECT_EQ(begun, std::min(position + 10, 12));
    }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), expected);
}

}  // namespace
}  // namespace preflint
