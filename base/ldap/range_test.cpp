#include "base/ldap/range.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"

namespace zorv {

TEST(Range, TellsWhichValuesThereAre) {
    const struct {
        const char* returned;
        std::optional<ValueRange> range;
    } cases[] = {
        {"Member", ValueRange()},
        {"member;binary", ValueRange()},
        {"member;range=0-1499", ValueRange{0, 1499}},
        {"member;x-opt;Range=5-*", ValueRange{5, std::nullopt}},
        {"memberOf", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& c : cases)
        EXPECT_EQ(matchAttributeRange("member", c.returned), c.range) << c.returned;
    for (const char* bad : {"1", "1-", "-1", "0--1", "1-x*", "1-x-*", "0-99999999999"})
        EXPECT_THROW(matchAttributeRange("member", std::string("member;range=") + bad),
                     BadDataException)
            << bad;
    EXPECT_EQ(rangedAttributeName("member", {1500, std::nullopt}), "member;range=1500-*");
}

}  // namespace zorv
