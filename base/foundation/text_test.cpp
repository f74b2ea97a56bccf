/*
 * Pins down the text helpers by example: formatting, case mapping, comparing, splitting, joining,
 * and converting between numbers and text. The inputs are literals, many of them at an edge such
 * as an empty string, a limit or a malformed number. Helpers that look alike differ on empty
 * fields, number prefixes and trailing text, so these expectations show which one a caller needs.
 */
#include "base/foundation/text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

using namespace zorv;
using testing::ElementsAre;

TEST(Text, FormatsWithoutCutting) {
    EXPECT_EQ(VS("%s=%d", "a", 5), "a=5");
    // The result must not depend on a fixed buffer: for 511, all 510 x's and the final y have to
    // come back, and likewise for 100000.
    for (const int length : {511, 512, 100000})
        EXPECT_EQ(VS("%s%s", std::string(length - 1, 'x').c_str(), "y"),
                  std::string(length - 1, 'x') + "y");
}

TEST(Text, MapsAsciiLettersOnly) {
    // é is no ASCII letter, so its bytes must come through unchanged.
    EXPECT_EQ(upper("aZ9é"), "AZ9é");
    EXPECT_EQ(lower("aZ9É"), "az9É");
    EXPECT_EQ(upperWide(u"aZ9é"), u"AZ9é");
    EXPECT_EQ(lowerWide(u"aZ9É"), u"az9É");
}

TEST(Text, Trims) {
    EXPECT_EQ(trim(" \ta b\r\n"), "a b");
    EXPECT_EQ(trim(" \v\f "), "");
}

TEST(Text, ComparesWithoutCase) {
    EXPECT_TRUE(equalNoCase("Example.COM", "example.com"));
    EXPECT_FALSE(equalNoCase("example.com", "example.co"));
    EXPECT_TRUE(startsWith("Abc", "aB", Case::ignored));
    EXPECT_FALSE(startsWith("Abc", "aB", Case::exact));
    // A text shorter than the prefix can't start with it, even though its only letter matches.
    EXPECT_FALSE(startsWith("A", "ab", Case::ignored));
    EXPECT_TRUE(containsNoCase("cn=x,DC=y", "dc="));
    EXPECT_TRUE(containsNoCase("", ""));
    EXPECT_FALSE(containsNoCase("dc", "dc="));

    const std::vector<std::string> list{"One", "Two"};
    EXPECT_TRUE(listContains(list, "two", Case::ignored));
    EXPECT_FALSE(listContains(list, "two", Case::exact));
    EXPECT_TRUE(matchesAnyPattern({"x", "*.Example.com"}, "a.EXAMPLE.com", Case::ignored));
    EXPECT_FALSE(matchesAnyPattern({"x", "*.Example.com"}, "a.EXAMPLE.com", Case::exact));
}

TEST(Text, OrdersKeysWithoutCase) {
    std::map<std::string, int, StringCaseLessThan> map{{"Log", 1}, {"log.b", 2}, {"É", 3}};
    EXPECT_EQ(map.find("LOG")->second, 1);
    // Finding by string_view works without building a std::string only because the comparator is
    // transparent.
    EXPECT_EQ(map.find(std::string_view("LOG.B"))->second, 2);
    // In UTF-8, É starts with byte 0xC3. It is the last key only if bytes compare as unsigned; as
    // a negative char it would come first.
    EXPECT_EQ(map.rbegin()->second, 3);
}

TEST(Text, Splits) {
    EXPECT_THAT(tokenize(",,a,;b,", ",;"), ElementsAre("a", "b"));
    EXPECT_THAT(tokenize("", ","), ElementsAre());
    // Unlike `tokenize`, this keeps empty fields: the pair `,;` and the trailing comma each yield
    // an empty string.
    EXPECT_THAT(splitAny("a,;b,", ",;"), ElementsAre("a", "", "b", ""));
    EXPECT_THAT(splitChar("", ','), ElementsAre(""));
    // A backslash keeps the comma after it inside the field and stays in the result. The last
    // argument tells whether empty fields are kept: this text gives two fields without them and
    // four with them.
    EXPECT_THAT(splitEscaped("a\\,b,,c,", ",", false), ElementsAre("a\\,b", "c"));
    EXPECT_THAT(splitEscaped("a\\,b,,c,", ",", true), ElementsAre("a\\,b", "", "c", ""));
    // An empty text gives no field even when empty fields are kept, while `splitChar` gives one.
    EXPECT_THAT(splitEscaped("", ",", true), ElementsAre());
    EXPECT_EQ(substringBefore("user@realm@x", "@"), "user");
    EXPECT_EQ(substringBefore("user", "@"), "user");
}

TEST(Text, Joins) {
    // An empty first element still gets its separator, so the joined text starts with a comma.
    EXPECT_EQ(joinComma(std::vector<std::string>{"", "a", "b"}), ", a, b");
    EXPECT_EQ(joinStrings(std::vector<std::string>{}, ":"), "");
}

TEST(Text, ReadsNumbers) {
    // The prefix chooses the radix, so 010 is octal 8, and reading stops at the first character
    // that doesn't fit. Text without a number gives 0.
    const struct {
        const char* text;
        uint32_t number;
    } cases[] = {
        {"0x1F", 31}, {"010", 8},         {"12 apples", 12},
        {"abc", 0},   {"-1", 4294967295}, {"4294967296", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(strToUInt(c.text), c.number) << c.text;

    EXPECT_EQ(stringToInt64("-9223372036854775808"), INT64_MIN);
    // Always decimal here: the leading zero doesn't mean octal, as it does for `strToUInt`.
    EXPECT_EQ(stringToInt64("010"), 10);
    EXPECT_EQ(stringToInt64(""), 0);

    EXPECT_EQ(parseNumber<uint8_t>("255"), 255);
    EXPECT_EQ(parseNumber<int>("ff", 16), 255);
    // The whole text must be a number in the type's range: 256 is one too many for uint8_t, and
    // even a space, a plus sign or a radix prefix is refused.
    for (const char* bad : {"", "256", "-1", " 1", "1 ", "+1", "0x1"})
        EXPECT_EQ(parseNumber<uint8_t>(bad), std::nullopt) << bad;
}

TEST(Text, WritesNumbers) {
    // In radix 16 the number is written as its 32-bit pattern; only decimal shows a sign.
    EXPECT_EQ(intToString(-1, 16), "ffffffff");
    EXPECT_EQ(intToString(-1), "-1");
    EXPECT_EQ(uintToString(4294967295), "4294967295");
    // Octal needs the most digits of these radixes: 22 for 64 bits.
    EXPECT_EQ(uint64ToString(UINT64_MAX, 8), "1777777777777777777777");
}

TEST(Text, WritesTimes) {
    // The expected text is the epoch in UTC, so the zone must be set before the conversion.
    setenv("TZ", "UTC0", 1);
    EXPECT_EQ(timeToString(0), "Thu Jan  1 00:00:00 1970");
}

TEST(Text, KnowsEtherAddresses) {
    // The value of a group counts, not its length: 0000ff is 255 and fits a byte, while 100 below
    // is 256 and doesn't.
    for (const char* good : {"0:1B:63:84:45:e6", "0000ff:0:0:0:0:0"})
        EXPECT_TRUE(isValidEtherAddress(good)) << good;
    for (const char* bad : {"", "0:1:2:3:4", "0:1:2:3:4:5:", "0:1:2:3:4:100", "0:1:2:3::5",
                            "0:1:2:3:4:0x5", "0:1:2:3:4:5 ", "0:1:2:3:4:-5"})
        EXPECT_FALSE(isValidEtherAddress(bad)) << bad;
}

TEST(Text, KnowsItsEnd) {
    EXPECT_TRUE(endsWith("xabc", "ABC", Case::ignored));
    EXPECT_FALSE(endsWith("xabc", "ABC", Case::exact));
    // A text equal to the suffix doesn't count; something must stand before it.
    EXPECT_FALSE(endsWith("abc", "abc", Case::exact));
    EXPECT_EQ(appendIfMissing("ann", "@", "CORP"), "ann@CORP");
    // Any text that already has the separator is left alone, whatever follows it.
    EXPECT_EQ(appendIfMissing("ann@OTHER", "@", "CORP"), "ann@OTHER");
}

TEST(Text, ShortensLongLists) {
    EXPECT_EQ(joinLimited(std::vector<std::string>{"a", "b", "c"}, 2), "a, b,...<truncated>");
    // A list of exactly the limit's length gets no truncation mark.
    EXPECT_EQ(joinLimited(std::vector{1, -2}, 2), "1, -2");
}

TEST(Text, EscapesForOneLine) {
    // Spaces are escaped only at the two ends; the one between a and the dollar sign stays as it
    // is.
    EXPECT_EQ(escapeSpecialChars("  a $b\n "), R"(\ \ a \$b\n\ )");
    EXPECT_EQ(escapeSpecialChars("\\\x01\xe9"), R"(\\\0x1\0xffffffe9)");
    EXPECT_EQ(escapeSpecialChars("  "), R"(\ \ )");
}
