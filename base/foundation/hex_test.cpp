/*
 * Checks the conversions between bytes and hexadecimal text, the dump formats, the hash and the
 * zero test against literal results. The cases share no state and can run in any order.
 */
#include "base/foundation/hex.h"

#include <gtest/gtest.h>

#include <sstream>

#include "base/foundation/bytes.h"
#include "base/foundation/murmur_hash.h"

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
    // A character that is no hex digit counts as 0, and a lone last digit is a high half: "zz",
    // "1g" and "2" give 00, 10 and 20.
    EXPECT_EQ(toHex(hexToBytes("zz1g2")), "001020");
}

TEST(Hex, ReadsLittleEndianNumbers) {
    // Pairs are taken from the end: "bc", then the single "a" as 0a, then zeros up to 4 bytes.
    EXPECT_EQ(toHex(hexToBytesReversed("abc", 4)), "bc0a0000");
    EXPECT_EQ(toHex(hexToBytesReversed("010203", 2)), "0302");
    EXPECT_EQ(bytesToInt("\x01\x82"), 0x8201u);
    // The first byte is the lowest; the ninth doesn't fit into 64 bits and is ignored.
    EXPECT_EQ(bytesToInt(hexToBytes("010203040506070809")), 0x0807060504030201u);
}

TEST(Hex, Dumps) {
    std::ostringstream out;
    hexDump(out, "0123456789abcdef\n");
    EXPECT_EQ(out.str(),
              "\t 00000000   30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66   0123456789abcdef \n"
              "\t 00000010   0a                                                . \n");
    EXPECT_EQ(toHexText("0123456789abcdef\n\x1f"),
              "30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66 0A\n1F ");
}

// The published check of the algorithm: the hash of the hashes of 256 ever longer keys.
TEST(MurmurHash, GivesThePublishedValues) {
    EXPECT_EQ(murhash()("abc"), 0xfbb7b030);
    std::string key, hashes(4 * 256, '\0');
    for (uint32_t i = 0; i < 256; ++i) {
        writeUint32LE(&hashes[4 * i], murmurHash2(key, 256 - i));
        key += static_cast<char>(i);
    }
    EXPECT_EQ(murmurHash2(hashes, 0), 0x27864c1eu);
}

TEST(Bytes, AreAllZeroOrNot) {
    EXPECT_TRUE(isAllZero(""));
    // The length is given because a plain literal would end at its first zero byte.
    EXPECT_TRUE(isAllZero({"\0\0", 2}));
    EXPECT_FALSE(isAllZero({"\0\1", 2}));
}
