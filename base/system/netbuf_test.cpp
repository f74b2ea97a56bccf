#include "base/system/netbuf.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/exception.h"

using namespace std::string_literals;

namespace zorv {

using ByteOrder = NetBuf::ByteOrder;

// The exception of `action`, or null.
template <class Exception, class Action>
static std::unique_ptr<Exception> thrownBy(Action action) {
    try {
        action();
    } catch (const Exception& e) {
        return std::make_unique<Exception>(e);
    }
    return nullptr;
}

TEST(NetBuf, WritesNumbersInItsByteOrder) {
    const struct {
        ByteOrder order;
        std::string bytes;
    } cases[] = {
        {ByteOrder::little, "\x01\x02\x01\x04\x03\x02\x01\x02\0\0\0\x01\0\0\0"s},
        {ByteOrder::big, "\x01\x01\x02\x01\x02\x03\x04\0\0\0\x02\0\0\0\x01"s},
    };
    for (const auto& c : cases) {
        NetBuf buffer;
        buffer.setByteOrder(c.order);
        EXPECT_EQ(buffer.putUint8(1), 0u);
        EXPECT_EQ(buffer.putUint16(0x0102), 1u);
        EXPECT_EQ(buffer.putUint32(0x01020304), 3u);
        EXPECT_EQ(buffer.putUint64((uint64_t{1} << 32) + 2), 7u);
        EXPECT_EQ(buffer.data(), c.bytes);

        NetBuf reader(c.bytes, c.order);
        EXPECT_EQ(reader.getUint8(), 1);
        EXPECT_EQ(reader.getUint16(), 0x0102);
        EXPECT_EQ(reader.getUint32(), 0x01020304u);
        EXPECT_EQ(reader.getUint64(), (uint64_t{1} << 32) + 2);
        EXPECT_EQ(reader.remainingLength(), 0u);
    }
}

TEST(NetBuf, ReadsNothingBehindTheData) {
    const std::function<void(NetBuf&)> reads[] = {
        [](NetBuf& b) { b.getUint32(); },     [](NetBuf& b) { b.getUint64(); },
        [](NetBuf& b) { b.getBytes(4); },     [](NetBuf& b) { b.getBytes(SIZE_MAX); },
        [](NetBuf& b) { b.getString(); },     [](NetBuf& b) { b.getLastUint32(); },
        [](NetBuf& b) { b.getUint16At(2); },  [](NetBuf& b) { b.getUint8At(SIZE_MAX); },
        [](NetBuf& b) { b.setCursor(4097); },
    };
    for (size_t i = 0; i < std::size(reads); ++i) {
        NetBuf buffer("abc");
        // What was there before must not be found either.
        buffer.setCursor(3);
        buffer.putBytes("\0\0\0\0\0\0\0\0"s);
        buffer.setLength(3);
        buffer.setCursor(0);
        const auto e = thrownBy<NetBufException>([&] { reads[i](buffer); });
        ASSERT_TRUE(e) << i;
        EXPECT_EQ(e->rc(), 3) << i;
        EXPECT_EQ(buffer.cursor(), 0u) << i;
    }
}

TEST(NetBuf, AlignsItemsWithZeros) {
    NetBuf buffer;
    buffer.setAlignment(4);
    buffer.putUint8(1);
    EXPECT_EQ(buffer.cursor(), 4u);
    buffer.putBytes("");
    buffer.putUint16(2);
    EXPECT_EQ(buffer.data(), "\x01\0\0\0\x02\0\0\0"s);
    buffer.setCursor(0);
    EXPECT_EQ(buffer.getUint8(), 1);
    EXPECT_EQ(buffer.getUint16(), 2);
}

TEST(NetBuf, SendsNoByteThatWasNotWritten) {
    NetBuf buffer("old secret content");
    buffer.reset();
    buffer.putUint8(1);
    buffer.align(4);
    buffer.setCursor(6);
    buffer.putUint8(2);
    buffer.setLength(9);
    EXPECT_EQ(buffer.data(), "\x01\0\0\0\0\0\x02\0\0"s);
}

TEST(NetBuf, WritesAndReadsElsewhere) {
    NetBuf buffer("0123456789");
    buffer.setCursor(5);
    buffer.putUint16At(0x4241, 8);
    buffer.putBytesAt("xyz", 9);
    EXPECT_EQ(buffer.cursor(), 5u);
    EXPECT_EQ(buffer.data(), "01234567Axyz");
    EXPECT_EQ(buffer.getUint16At(8), 0x7841);
    EXPECT_EQ(buffer.getLastUint32(), 0x7a797841u);
    EXPECT_EQ(buffer.getByteString(2), "56");
}

TEST(NetBuf, GrowsInSteps) {
    NetBuf buffer;
    buffer.fill('x', 4096);
    EXPECT_EQ(buffer.capacity(), 4096u);
    buffer.putUint8(1);
    EXPECT_EQ(buffer.capacity(), 8192u);
    NetBuf other;
    other.fill('x', 10000);
    EXPECT_EQ(other.capacity(), 16384u);
    EXPECT_EQ(other.setCursor(16384), 10000u);
    const auto e = thrownBy<NetBufException>([&] { other.setLength(SIZE_MAX / 2); });
    ASSERT_TRUE(e);
    EXPECT_EQ(e->rc(), 1);
    EXPECT_EQ(other.length(), 10000u);
}

TEST(NetBuf, ChainsGoOutAsOneMessage) {
    auto tail = std::make_shared<NetBuf>("de");
    NetBuf buffer("abc");
    buffer.link(tail);
    buffer.setCursor(1);
    EXPECT_EQ(buffer.chainLength(), 5u);
    EXPECT_EQ(buffer.remainingLength(), 4u);
    EXPECT_EQ(buffer.getRemainingBuf(), "bcde");
    EXPECT_EQ(buffer.flatten().data(), "abcde");
    EXPECT_EQ(buffer.flatten().cursor(), 0u);

    const auto e = thrownBy<NetBufException>([&] { buffer.link(tail); });
    ASSERT_TRUE(e);
    EXPECT_EQ(e->rc(), 2);
    EXPECT_EQ(buffer.unlink(), tail);
    NetBuf other("f");
    buffer.link(other);
    EXPECT_EQ(buffer.flatten().data(), "abcf");

    NetBuf taker("zz");
    taker.take(buffer);
    EXPECT_EQ(taker.flatten().data(), "abcf");
    EXPECT_EQ(taker.cursor(), 1u);
    EXPECT_EQ(buffer.chainLength(), 0u);
}

TEST(NetBuf, WritesNamesAsLabels) {
    const std::string label(63, 'a');
    const struct {
        std::string name, bytes;
    } cases[] = {
        {"ab.cde",
         "\x02"s
         "ab\x03"
         "cde\0"s},
        {".ab..cde.",
         "\x02"s
         "ab\x03"
         "cde\0"s},
        {"", "\0"s},
        {".", "\0"s},
        {label, "\x3f" + label + "\0"s},
    };
    for (const auto& c : cases) {
        NetBuf buffer;
        buffer.putDNSName(c.name);
        EXPECT_EQ(buffer.data(), c.bytes) << c.name;
    }
    NetBuf buffer;
    EXPECT_THROW(buffer.putDNSName(label + "a"), BadDataException);
    const auto e = thrownBy<BadDataException>([&] { buffer.putDNSName(std::string(254, '.')); });
    ASSERT_TRUE(e);
    EXPECT_THAT(e->what(), testing::StartsWith("the length(254) of name '."));
    EXPECT_THAT(e->what(), testing::EndsWith("' exceeds the DNS name size limit"));
    EXPECT_EQ(buffer.length(), 0u);
}

TEST(NetBuf, CountsTextsAsTheyAreWritten) {
    NetBuf buffer;
    buffer.putCountedUnicode(2, "Ł");
    EXPECT_EQ(buffer.data(), "\x02\0\x02\0\x41\x01"s);

    // An empty text has a null pointer and, so that the reader isn't misled, no body.
    buffer.reset();
    buffer.putNdrUnicodeHeader("");
    buffer.putNdrString("");
    buffer.putNdrUnicodeHeader("🔑");
    EXPECT_EQ(buffer.data(), "\0\0\0\0\0\0\0\0\x04\0\x04\0\0\0\x02\0"s);

    size_t payload = 64;
    buffer.reset();
    buffer.putSecBufferHeader(payload, "12345", false);
    buffer.putSecBufferUnicodeHeader(payload, "Ł", true);
    EXPECT_EQ(buffer.data(), "\x05\0\x05\0\x40\0\0\0\x04\0\x04\0\x46\0\0\0"s);
    EXPECT_EQ(payload, 74u);
}

TEST(NetBuf, RefusesTextsThatNoMessageCanCarry) {
    const std::string tooLong(32768, 'x'), malformed = "\xc3";
    NetBuf buffer;
    size_t payload = 0;
    for (const std::string& text : {tooLong, malformed}) {
        EXPECT_THROW(buffer.putCountedUnicode(1, text), BadDataException);
        EXPECT_THROW(buffer.putNdrUnicodeHeader(text), BadDataException);
        EXPECT_THROW(buffer.putSecBufferUnicodeHeader(payload, text, false), BadDataException);
    }
    EXPECT_THROW(buffer.putSecBufferHeader(payload, tooLong + tooLong, false), BadDataException);
    EXPECT_EQ(buffer.length(), 0u);
    EXPECT_EQ(payload, 0u);
}

TEST(NetBuf, ReadsTextsWithinTheMessage) {
    NetBuf text("h\0i\0\0\0A\x01"s);
    EXPECT_EQ(text.getUnicodeString(), "hi");
    EXPECT_EQ(text.getUnicode(1), "Ł");

    size_t deferred = 6;
    const std::function<void(NetBuf&)> reads[] = {
        [](NetBuf& b) { b.getUnicodeString(); },
        [](NetBuf& b) { b.getUnicode(UINT32_MAX); },
        [](NetBuf& b) { b.getNdrUnicodeArray(); },
        [](NetBuf& b) { b.getSID(); },
        [](NetBuf& b) { b.getSecBufferBytes(0); },
        [&](NetBuf& b) { b.getDeferredSID(0, deferred); },
        [&](NetBuf& b) { b.getDeferredUnicodeString(UINT32_MAX, deferred); },
    };
    for (size_t i = 0; i < std::size(reads); ++i) {
        NetBuf buffer(std::string(13, '\x7f'));
        EXPECT_THROW(reads[i](buffer), NetBufException) << i;
    }
    EXPECT_EQ(deferred, 6u);

    NetBuf null("\0\0\0\0"s);
    EXPECT_EQ(null.getDeferredUnicodeString(1000, deferred), "");
    EXPECT_EQ(deferred, 6u);
}

TEST(NetBuf, ReadsIdentifiersWithoutAlignment) {
    const SID sid("S-1-5-18");
    const Guid guid = Guid::generate();
    NetBuf in(sid.binary() + std::string(guid.bytes()) + sid.binary());
    in.setAlignment(8);
    EXPECT_EQ(in.getSID(), sid);
    EXPECT_EQ(in.getGUID(), guid);
    EXPECT_EQ(in.getSID(), sid);
}

}  // namespace zorv
