#include "client/message.h"

#include <gmock/gmock.h>

#include <cstring>

using namespace std::literals;
using testing::ElementsAre;
using testing::Pair;

namespace {

MsgHandle newMessage(uint16_t type = quorad::ZoneRefreshObject) {
    MsgStatus status;
    MsgHandle message = MsgNew(type, GetMsgTable(), status);
    EXPECT_EQ(status, MSG_SUCCESS);
    return message;
}

MsgHandle received(std::string_view bytes, MsgStatus& status) {
    return MsgNewFromData(ShreddedBytes(bytes), GetMsgTable(), status);
}

// The message without its header room, as it goes over the wire.
std::string_view body(const MsgHandle& message) {
    const std::span<char> bytes = MsgGetData(message);
    return std::string_view(bytes.data(), bytes.size()).substr(MSG_HEADER_ROOM);
}

TEST(Message, HasTheAgreedBytes) {
    const MsgHandle message = newMessage();
    MsgWriteBool(message, true);
    MsgWriteInt32(message, -2);
    MsgWriteUInt32(message, 3);
    MsgWriteString(message, "ab");
    MsgWriteString(message, {});
    MsgWritePassword(message, "pw");
    MsgWriteBlob(message, ""sv);
    MsgWriteStringSet(message, {{"a", std::string_view()}});
    MsgWriteBeginStringSet(message);
    MsgWriteAppendStringToSet(message, {});
    MsgWriteAppendBlobToSet(message, "x");
    MsgWriteAppendBlobToSet(message, "");
    MsgWriteKeyValueSet(message, {{{"k", "v"}}});
    ASSERT_EQ(MsgComplete(message), MSG_SUCCESS);
    EXPECT_EQ(body(message),
              "\x21\x03"
              "\x01\x01"
              "\x02\xFE\xFF\xFF\xFF"
              "\x03\x03\0\0\0"
              "\x04\x02\0\0\0ab"
              "\x04\xFF\xFF\xFF\xFF"
              "\x05\x02\0\0\0pw"
              "\x06\0\0\0\0"
              "\x07\x02\0\0\0\x01\0\0\0a\xFF\xFF\xFF\xFF"
              "\x07\x03\0\0\0\0\0\0\0\x01\0\0\0x\xFF\xFF\xFF\xFF"
              "\x08\x01\0\0\0\x01\0\0\0k\x01\0\0\0v"
              "\0"sv);
}

TEST(Message, IsReadAsWritten) {
    const MsgHandle written = newMessage();
    MsgWriteBool(written, true);
    MsgWriteInt32(written, -5);
    MsgWriteUInt32(written, 4000000000);
    MsgWriteString(written, "name");
    MsgWriteString(written, {});
    MsgWritePassword(written, "secret");
    MsgWriteBlob(written, "\0\1"sv);
    MsgWriteStringSet(written, {{"one", "two"}});
    MsgWriteBeginKeyValueSet(written);
    MsgWriteAppendKeyValuePair(written, "key", "value");
    MsgWriteAppendKeyValuePair(written, "alone", {});
    MsgWriteInt32(written, 1);
    MsgWriteInt32(written, 2);
    MsgWriteBool(written, false);
    MsgWriteBool(written, true);
    ASSERT_EQ(MsgComplete(written), MSG_SUCCESS);

    MsgStatus status;
    const MsgHandle message = received(body(written), status);
    ASSERT_EQ(status, MSG_SUCCESS);
    uint16_t type;
    bool flag;
    int32_t number;
    uint32_t unsignedNumber;
    std::string_view text;
    std::vector<std::string_view> set;
    std::vector<std::pair<std::string_view, std::string_view>> pairs;
    ASSERT_EQ(MsgReadMsgType(message, type), MSG_SUCCESS);
    EXPECT_EQ(type, quorad::ZoneRefreshObject);
    ASSERT_EQ(MsgReadBool(message, flag), MSG_SUCCESS);
    EXPECT_TRUE(flag);
    ASSERT_EQ(MsgReadInt32(message, number), MSG_SUCCESS);
    EXPECT_EQ(number, -5);
    ASSERT_EQ(MsgReadUInt32(message, unsignedNumber), MSG_SUCCESS);
    EXPECT_EQ(unsignedNumber, 4000000000);
    ASSERT_EQ(MsgReadString(message, text), MSG_SUCCESS);
    EXPECT_EQ(text, "name");
    ASSERT_EQ(MsgReadString(message, text), MSG_SUCCESS);
    EXPECT_EQ(text.data(), nullptr);
    ASSERT_EQ(MsgReadPassword(message, text), MSG_SUCCESS);
    EXPECT_EQ(text, "secret");
    ASSERT_EQ(MsgReadBlob(message, text), MSG_SUCCESS);
    EXPECT_EQ(text, "\0\1"sv);
    ASSERT_EQ(MsgReadStringSet(message, set), MSG_SUCCESS);
    EXPECT_THAT(set, ElementsAre("one", "two"));
    ASSERT_EQ(MsgReadKeyValueSet(message, pairs), MSG_SUCCESS);
    EXPECT_THAT(pairs, ElementsAre(Pair("key", "value"), Pair("alone", "")));
    std::array<int32_t, 2> numbers;
    ASSERT_EQ(MsgReadIntArray(message, numbers), MSG_SUCCESS);
    EXPECT_THAT(numbers, ElementsAre(1, 2));
    std::array<bool, 2> flags;
    ASSERT_EQ(MsgReadBoolArray(message, flags), MSG_SUCCESS);
    EXPECT_THAT(flags, ElementsAre(false, true));
    EXPECT_EQ(MsgReadInt32(message, number), MSG_AT_MSG_END);
}

TEST(Message, RefusesWhatIsNotNext) {
    const MsgHandle message = newMessage();
    int32_t number = 7;
    std::string_view text;
    EXPECT_EQ(MsgReadInt32(message, number), MSG_INVALID) << "not complete yet";
    MsgWriteString(message, "text");
    MsgComplete(message);
    EXPECT_EQ(MsgWriteInt32(message, 1), MSG_AT_MSG_END);
    EXPECT_EQ(MsgReadInt32(message, number), MSG_INCORRECT_TYPE);
    EXPECT_EQ(number, 7);
    EXPECT_EQ(MsgReadString(message, text), MSG_SUCCESS) << "still the next one";
    EXPECT_EQ(MsgReadString(message, text), MSG_AT_MSG_END);
    EXPECT_EQ(MsgReadString(nullptr, text), MSG_INVALID);
}

TEST(Message, KeepsItsFirstFailure) {
    const struct {
        const char* what;
        MsgStatus (*fail)(const MsgHandle&);
        MsgStatus status;
    } cases[] = {
        {"no set is open", [](const MsgHandle& m) { return MsgWriteAppendStringToSet(m, "x"); },
         MSG_UNEXPECTED_DATA},
        {"another item came between",
         [](const MsgHandle& m) {
             MsgWriteBeginStringSet(m);
             MsgWriteInt32(m, 1);
             return MsgWriteAppendStringToSet(m, "x");
         },
         MSG_UNEXPECTED_DATA},
        {"a set of another kind",
         [](const MsgHandle& m) {
             MsgWriteBeginStringSet(m);
             return MsgWriteAppendKeyValuePair(m, "k", "v");
         },
         MSG_UNEXPECTED_DATA},
        {"a pair of nothing",
         [](const MsgHandle& m) {
             MsgWriteBeginKeyValueSet(m);
             return MsgWriteAppendKeyValuePair(m, {}, {});
         },
         MSG_INCORRECT_TYPE},
    };
    for (const auto& c : cases) {
        const MsgHandle message = newMessage();
        EXPECT_EQ(c.fail(message), c.status) << c.what;
        EXPECT_EQ(MsgWriteInt32(message, 1), MSG_INVALID) << c.what;
        EXPECT_EQ(MsgComplete(message), MSG_INVALID) << c.what;
    }
    MsgStatus status;
    const MsgHandle unknown = MsgNew(106, GetMsgTable(), status);
    EXPECT_EQ(status, MSG_INVALID) << "no such type";
    EXPECT_EQ(MsgComplete(unknown), MSG_INVALID);
}

TEST(Message, RefusesBytesThatAreNoMessage) {
    const struct {
        const char* what;
        std::string_view bytes;
        bool valid;
    } cases[] = {
        {"only a type", "\x64\0\0"sv, true},
        {"a type that no table has", "\xFF\xFF\0"sv, true},
        {"nothing", ""sv, false},
        {"half a type", "\x64"sv, false},
        {"no end", "\x64\0"sv, false},
        {"bytes behind the end", "\x64\0\0\0"sv, false},
        {"an unknown item", "\x64\0\x0A\0"sv, false},
        {"a cut number", "\x64\0\x02\1\0\0"sv, false},
        {"a string longer than the rest", "\x64\0\x04\x09\0\0\0ab\0"sv, false},
        {"a set that counts too much", "\x64\0\x07\xFF\xFF\xFF\xFF\0"sv, false},
        {"a pair without its value", "\x64\0\x08\x01\0\0\0\x01\0\0\0k\0"sv, false},
    };
    for (const auto& c : cases) {
        MsgStatus status;
        const MsgHandle message = received(c.bytes, status);
        EXPECT_EQ(status, c.valid ? MSG_SUCCESS : MSG_INVALID) << c.what;
        EXPECT_EQ(message != nullptr, c.valid) << c.what;
    }
}

TEST(Message, IsDescribedWithoutItsPasswords) {
    const MsgHandle message = newMessage();
    EXPECT_EQ(Msg2String(message), "ZoneRefreshObject[<incomplete>");
    MsgWriteInt32(message, 1);
    MsgWriteString(message, "a");
    MsgWriteUInt32(message, 3);
    MsgWriteBool(message, false);
    MsgWriteString(message, {});
    MsgWritePassword(message, "secret");
    MsgWriteBlob(message, "\x0A\xFF"sv);
    MsgWriteKeyValueSet(message, {{{"k", "v"}, {"l", "w"}}});
    MsgWriteBeginStringSet(message);
    MsgWriteAppendStringToSet(message, "x");
    MsgWriteAppendStringToSet(message, "y");
    EXPECT_THAT(Msg2String(message), testing::EndsWith("ss(\"x\",\"y\")<incomplete>"));
    MsgComplete(message);
    EXPECT_EQ(Msg2String(message),
              "ZoneRefreshObject[1,\"a\",u3,False,STRING:0,(password),BLOB:[2](0a ff),"
              "kv((\"k\",\"v\"),(\"l\",\"w\")),ss(\"x\",\"y\")]");
    EXPECT_EQ(Msg2String(nullptr), "Msg=0");
}

TEST(MessageTable, TellsWhatATypeDemands) {
    const MsgDefinitionHandle table = GetMsgTable();
    EXPECT_EQ(table.size(), 152u);
    EXPECT_EQ(VSXPrivGetMsgTable().size(), 87u);
    const struct {
        uint16_t type;
        const char* name;
        bool sensitive, authenticated, async;
        uint32_t category;
    } cases[] = {
        {quorad::NSSGetPasswdDataByName, "NSSGetPasswdDataByName", true, false, false, 0x100008},
        {quorad::ControlShutdown, "ControlShutdown", true, true, false, 0x100005},
        {quorad::NSSNextPasswd, "NSSNextPasswd", false, false, true, 0x100008},
        {quorad::CLIChangePassword, "CLIChangePassword", true, true, false, 0x100004},
        {106, nullptr, false, false, false, 0x100005},
        {300, nullptr, false, false, false, 0},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(MsgTableGetMsgTypeName(table, c.type), c.name);
        EXPECT_EQ(MsgTableHasSensitiveData(table, c.type), c.sensitive) << c.type;
        EXPECT_EQ(MsgTableGetAuthRequired(table, c.type), c.authenticated) << c.type;
        EXPECT_EQ(MsgTableGetDoAsync(table, c.type), c.async) << c.type;
        EXPECT_EQ(GetMsgTypeCategory(c.type), c.category) << c.type;
    }
}

}  // namespace
