#include "client/msg_pattern.h"

#include <gtest/gtest.h>

TEST(MsgPattern, TellsHowMuchItCovers) {
    const struct {
        const char *text, *pattern;
        int covered;
    } cases[] = {
        {"abc", "abc", 3},      {"abcd", "abc", 3},   {"abx", "abc", 2},   {"ab", "abc", -1},
        {"ac", "ab?c", 2},      {"abc", "ab?c", 3},   {"aaab", "a*b", 4},  {"b", "a*b", 1},
        {"ababc", "(ab)*c", 5}, {"c", "(ab)?c", 1},   {"abc", "(ab)c", 3}, {"?a", "?a", 2},
        {"ab", "ab)cd", 2},     {"aab", "(a?)*b", 3}, {"a", "a??", -2},    {"a", "(a", -2},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MsgPatternMatch(c.text, c.pattern), c.covered) << c.text << " " << c.pattern;
    EXPECT_EQ(MsgPatternMatch({}, "a"), -3);
}
