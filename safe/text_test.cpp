#include "safe/text.h"

#include <gtest/gtest.h>

#include <cctype>
#include <cstdlib>
#include <string>

TEST(SafeText, NeverLooksBeyondTheGivenSize) {
    EXPECT_EQ(SafeStrnChr("abc", 3, 'b'), 1);
    EXPECT_EQ(SafeStrnChr("abc", 3, 'c'), -1);
    EXPECT_EQ(SafeStrnChr("abc", 5, 0), 3);
    EXPECT_EQ(SafeStrnChr("abc", 4, 0), -1);
    EXPECT_EQ(SafeStrnChr("abc", 0, 'a'), -1);
    EXPECT_EQ(SafeStrnChr(nullptr, 9, 'a'), -1);
}

TEST(SafeText, Copies) {
    const struct {
        const char* source;
        size_t size;
        std::string copy;
    } cases[] = {{"abcdef", 4, "abc"}, {"abc", 9, "abc"}, {nullptr, 9, ""}, {"abc", 1, ""}};
    for (const auto& c : cases) {
        char buffer[] = "old content";
        EXPECT_EQ(SafeStrnCpy(buffer, c.source, c.size), buffer);
        EXPECT_EQ(buffer, c.copy);
    }
    char untouched = 'x';
    SafeStrnCpy(&untouched, "abc", 0);
    EXPECT_EQ(untouched, 'x');

    char* copy = SafeStrDup(nullptr);
    EXPECT_STREQ(copy, "");
    free(copy);
}

TEST(SafeText, ComparesNullLikeEmpty) {
    EXPECT_EQ(SafeStrnCmp(nullptr, nullptr, 5), 0);
    EXPECT_EQ(SafeStrnCmp(nullptr, "", 5), 0);
    EXPECT_LT(SafeStrnCmp(nullptr, "a", 5), 0);
    EXPECT_GT(SafeStrnCmp("a", nullptr, 5), 0);
    EXPECT_EQ(SafeStrnCmp("abc", "abd", 2), 0);
}

TEST(SafeText, ChangesInPlace) {
    char text[] = "a B\tc";
    EXPECT_STREQ(strupr(text), "A B\tC");
    EXPECT_STREQ(strlwr(text), "a b\tc");
    char compact[8];
    EXPECT_STREQ(strcpy_nowhitespaces(compact, text), "ab\tc");
}

TEST(SafeText, ClassesCharactersAsTheCLibraryDoes) {
    const struct {
        int (*ours)(int);
        int (*theirs)(int);
    } classes[] = {
        {IsSpaceChar, isspace}, {IsAlnumChar, isalnum},   {IsAlphaChar, isalpha},
        {IsCntrlChar, iscntrl}, {IsDigitChar, isdigit},   {IsLowerChar, islower},
        {IsUpperChar, isupper}, {IsGraphChar, isgraph},   {IsPrintChar, isprint},
        {IsPunctChar, ispunct}, {IsXdigitChar, isxdigit},
    };
    for (int c = -1; c < 256; ++c) {
        for (const auto& row : classes) EXPECT_EQ(row.ours(c), row.theirs(c) != 0) << c;
        EXPECT_EQ(SafeToUpper(c), toupper(c));
        EXPECT_EQ(SafeToLower(c), tolower(c));
    }
    for (const int c : {-32, 256 + ' '}) EXPECT_EQ(IsSpaceChar(c), 0);
}

TEST(SafeText, KnowsNumbers) {
    EXPECT_TRUE(IsDigitStr("0123456789"));
    for (const char* text : {"", "1a", "-1"}) EXPECT_FALSE(IsDigitStr(text)) << text;
    EXPECT_FALSE(IsDigitStr(nullptr));
}
