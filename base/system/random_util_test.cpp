#include "base/system/random_util.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"
#include "safe/text.h"

namespace zorv {
namespace {

TEST(Random, GivesFreshBytes) {
    EXPECT_TRUE(Generate(0).empty());
    EXPECT_EQ(Generate(1000).size(), 1000u);
    EXPECT_FALSE(Generate(16) == Generate(16));
}

TEST(Random, PasswordsHaveWhatIsAskedFor) {
    std::set<size_t> lengths;
    for (int round = 0; round < 200; ++round) {
        const Shredder password = newPassword();
        lengths.insert(password.size());
        const std::string_view text = password;
        EXPECT_TRUE(std::ranges::any_of(text, IsUpperChar));
        EXPECT_TRUE(std::ranges::any_of(text, IsLowerChar));
        EXPECT_TRUE(std::ranges::any_of(text, IsDigitChar));
        EXPECT_TRUE(std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '|'; })) << text;
    }
    EXPECT_GE(*lengths.begin(), 15u);
    EXPECT_LE(*lengths.rbegin(), 21u);
}

// The result becomes the computer's password, so a setting must never make it empty.
TEST(Random, PasswordsOutliveOddSettings) {
    const struct {
        const char *key, *value;
        size_t size, shortest, longest;
    } cases[] = {
        {PN::QUORAD_RANDOM_PASSWORD_GENERATE_TRY, "0", 12, 12, 12},
        {PN::QUORAD_RANDOM_PASSWORD_COMPLEXITY_PATTERN, "16", 12, 12, 12},
        {PN::QUORAD_RANDOM_PASSWORD_LENGTH_MIN, "25", 0, 15, 21},
        {PN::QUORAD_RANDOM_PASSWORD_LENGTH_MIN, "-1", 0, 15, 21},
        {PN::QUORAD_RANDOM_PASSWORD_LENGTH_MAX, "15", 0, 15, 15},
    };
    for (const auto& c : cases) {
        Props().setProperty(c.key, c.value);
        const size_t size = newPasswordSize(c.size).size();
        EXPECT_TRUE(size >= c.shortest && size <= c.longest) << c.key << " " << size;
        Props().setProperty(c.key, "");
    }
}

}  // namespace
}  // namespace zorv
