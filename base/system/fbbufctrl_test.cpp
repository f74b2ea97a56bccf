#include "base/system/fbbufctrl.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"

using zorv::BufferFullException;

TEST(FBBufCtrl, SharesOutBothEnds) {
    alignas(8) char buffer[64];
    FBBufCtrl control(buffer, sizeof buffer, 8);
    EXPECT_EQ(control.fAlloc(3), buffer);
    EXPECT_EQ(control.fAlloc(3), buffer + 8);
    EXPECT_EQ(control.bAlloc(4), buffer + 56);
    EXPECT_EQ(control.bAlloc(4), buffer + 48);
    control.setBackAlign(1);
    EXPECT_EQ(control.bStrdup("abc"), buffer + 44);
    EXPECT_STREQ(buffer + 44, "abc");
    EXPECT_EQ(control.fStrdup(""), buffer + 16);
    EXPECT_EQ(control.fCopy("xyz"), buffer + 24);
    EXPECT_EQ(control.fAlloc(12), buffer + 32);
    EXPECT_THROW(control.fAlloc(1), BufferFullException);
    EXPECT_THROW(control.bCopy("x"), BufferFullException);
}

TEST(FBBufCtrl, TakesNothingWhenItIsFull) {
    alignas(8) char buffer[16];
    FBBufCtrl control(buffer + 1, 6, 8);
    EXPECT_THROW(control.fAlloc(1), BufferFullException);
    EXPECT_THROW(control.bAlloc(1), BufferFullException);
    control.setFrontAlign(1);
    EXPECT_THROW(control.fAlloc(SIZE_MAX), BufferFullException);
    EXPECT_THROW(control.fStrdup("123456"), BufferFullException);
    EXPECT_STREQ(control.fStrdup("12345"), "12345");
}

TEST(FBBufCtrl, PacksWithoutAlignmentAndFormats) {
    char buffer[8];
    FBBufCtrl control(buffer, sizeof buffer, 0);
    EXPECT_EQ(control.fAlloc(1), buffer);
    EXPECT_EQ(control.bAlloc(3), buffer + 5);
    EXPECT_THROW(control.fsprintf("%d", 1234), BufferFullException);
    EXPECT_STREQ(control.fsprintf("%d", 123), "123");
    EXPECT_THROW(control.fAlloc(1), BufferFullException);

    EXPECT_THROW(FBBufCtrl(nullptr, 8, 8).fAlloc(1), zorv::BadDataException);
    EXPECT_THROW(FBBufCtrl(buffer, 8, 6).bAlloc(1), zorv::BadDataException);
}
