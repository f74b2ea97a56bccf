#include "base/foundation/hex.h"

#include <gtest/gtest.h>

using namespace zorv;

TEST(Hex, WritesBytes) {
    EXPECT_EQ(toHex("\x01\xAB"), "01ab");
    EXPECT_EQ(bytesToHex("\x01\xAB"), "01AB");
    EXPECT_EQ(bytesToHexReversed("\x01\xAB"), "AB01");
    EXPECT_EQ(printableOrHex("a b"), "a b");
    EXPECT_EQ(printableOrHex("a\n"), "610a");
    EXPECT_EQ(hexToLdapEscaped("0a1b"), "\\0a\\1b");
}

TEST(Hex, ReadsBytes) {
    std::string all;
    for (int byte = 0; byte < 256; ++byte) all += static_cast<char>(byte);
    EXPECT_EQ(hexToBytes(toHex(all)), all);
    EXPECT_EQ(hexToBytes(bytesToHex(all)), all);
    EXPECT_EQ(toHex(hexToBytes("zz1g2")), "001020");
}
