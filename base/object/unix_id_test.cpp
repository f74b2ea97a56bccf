#include "base/object/unix_id.h"

#include <gtest/gtest.h>

using namespace zorv;

TEST(UnixId, ReadsDecimalNumbersOf32Bits) {
    const struct {
        const char* text;
        uint32_t id;
    } cases[] = {{"0", 0},
                 {" 010 ", 10},
                 {"4294967294", 4294967294},
                 {"-2", 4294967294},
                 {"-2147483648", 2147483648}};
    for (const auto& c : cases) EXPECT_EQ(parseUnixId(c.text), c.id) << c.text;
}

TEST(UnixId, TakesNoOtherTextForRoot) {
    for (const char* text :
         {"", "root", "0x0", "0 1", "-1", "4294967295", "4294967296", "-4294967296"})
        EXPECT_EQ(parseUnixId(text), std::nullopt) << text;
    EXPECT_EQ(getUnixId(ADObject("CN=a"), "uidNumber"), std::nullopt);
}
