#include "client/protected_blob.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

using namespace std::literals;

namespace {

void writeKeys(mode_t mode) {
    mkdir("/etc/velmorix", 0755);
    unlink(BLOB_KEYS);
    std::ofstream file(BLOB_KEYS);
    for (int i = 1; i <= 16; ++i) file << std::string(8, static_cast<char>(i * 8 + 1));
    file.close();
    chmod(BLOB_KEYS, mode);
}

MsgHandle newMessage() {
    MsgStatus status;
    return MsgNew(quorad::ControlPing, GetMsgTable(), status);
}

TEST(ProtectedBlob, CarriesBytesOfAnyLength) {
    writeKeys(0600);
    for (const size_t length : {1, 7, 8, 9, 65528}) {
        const std::string plaintext(length, 'x');
        const MsgHandle message = newMessage();
        ASSERT_EQ(MsgWriteProtectedBlob(message, plaintext), MSG_SUCCESS) << length;
        MsgComplete(message);
        const std::span<char> bytes = MsgGetData(message);
        // Room, type, tag, length, record, blocks, end.
        EXPECT_EQ(bytes.size(), 48 + 2 + 1 + 4 + 18 + (length + 7) / 8 * 8 + 1) << length;
        EXPECT_EQ(std::string_view(bytes.data(), bytes.size()).find("xxxx"), std::string::npos);
        ShreddedBytes read;
        ASSERT_EQ(MsgReadProtectedBlob(message, read), MSG_SUCCESS) << length;
        EXPECT_EQ(std::string_view(read), plaintext);
    }
    EXPECT_EQ(MsgWriteProtectedBlob(newMessage(), std::string(65529, 'x')), MSG_INVALID);
}

// The example of FIPS 81.
TEST(ProtectedBlob, IsDesInCbcMode) {
    const auto record =
        "\x08\0\x12\x34\x56\x78\x90\xAB\xCD\xEF\1\0\0\0\0\0\x18\0"
        "\xE5\xC7\xCD\xDE\x87\x2B\xF2\x7C\x43\xE9\x34\x00\x8C\x38\x9C\x0F"
        "\x68\x37\x88\x49\x9A\x7C\x05\xF6"s;
    const auto key = "\x01\x23\x45\x67\x89\xAB\xCD\xEF"sv;
    const struct {
        const char* what;
        size_t at;
        char byte;
        MsgStatus status;
    } cases[] = {
        {"as it should be", 0, 8, MSG_SUCCESS},       {"IV length", 0, 7, MSG_AT_MSG_END},
        {"cipher", 10, 2, MSG_ENC_TYPE_NOSUPP},       {"key of the caller's", 12, 99, MSG_SUCCESS},
        {"nothing but padding", 14, 24, MSG_INVALID}, {"length", 16, 16, MSG_AT_MSG_END},
    };
    for (const auto& c : cases) {
        std::string changed = record;
        changed[c.at] = c.byte;
        const MsgHandle message = newMessage();
        MsgWriteTagged(message, MSG_TAG_PROTECTED_BLOB, changed);
        MsgComplete(message);
        ShreddedBytes read;
        EXPECT_EQ(MsgReadProtectedBlob(message, read, key), c.status) << c.what;
        if (c.status == MSG_SUCCESS) {
            EXPECT_EQ(std::string_view(read), "Now is the time for all ");
        }
    }
}

TEST(ProtectedBlob, NeedsKeysThatOnlyRootCanRead) {
    writeKeys(0644);
    const MsgHandle message = newMessage();
    EXPECT_EQ(MsgWriteProtectedBlob(message, "x"), MSG_ENC_ERROR);
    EXPECT_EQ(MsgComplete(message), MSG_INVALID);
    unlink(BLOB_KEYS);
    EXPECT_EQ(MsgWriteProtectedBlob(newMessage(), "x"), MSG_ENC_ERROR);
}

}  // namespace
