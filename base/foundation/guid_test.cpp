#include "base/foundation/guid.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"

using namespace zorv;

namespace {

const std::string DIGITS = "00112233445566778899aabbccddeeff";
const std::string HYPHENATED = "33221100-5544-7766-8899-aabbccddeeff";

}  // namespace

TEST(Guid, ReadsAndWritesItsForms) {
    const Guid guid = Guid::fromRawString(hexToBytes(DIGITS) + "more");
    EXPECT_EQ(guid.toString(), DIGITS);
    EXPECT_EQ(guid.toRealMSString(), HYPHENATED);
    EXPECT_EQ(Guid::swapBytesMSGuid(HYPHENATED), "00112233-4455-6677-8899-aabbccddeeff");
    EXPECT_THROW(Guid::swapBytesMSGuid("33221100-5544-776"), BadDataException);
    EXPECT_EQ(guid.toDN(), "<GUID=" + DIGITS + ">");

    EXPECT_EQ(Guid::fromString("33221100-5544-7766-8899-AABBCCDDEEFF"), guid);
    EXPECT_EQ(Guid(DIGITS), guid);
    EXPECT_EQ(Guid("<GUID=" + DIGITS + ">;<SID=01>;CN=x"), guid);
}

TEST(Guid, RefusesOtherTexts) {
    for (const std::string& text :
         {std::string(), HYPHENATED, "<SID=" + DIGITS + ">", "<GUID=" + DIGITS,
          "<GUID=" + DIGITS.substr(1) + "g>", "<GUID=" + DIGITS + "0>"})
        EXPECT_THROW(Guid{text}, BadDataException) << text;
    EXPECT_THROW(Guid::fromRawString("short"), BadDataException);
    EXPECT_EQ(Guid::fromString("ffxx").toString(), "ff" + std::string(30, '0'));
}

TEST(Guid, ChecksTheHyphenatedForm) {
    EXPECT_TRUE(Guid::isValidGuidStringFormat(HYPHENATED));
    for (const std::string& text :
         {DIGITS, HYPHENATED + "0", HYPHENATED.substr(1),
          "3322110-05544-7766-8899-aabbccddeeff" + std::string(), "g" + HYPHENATED.substr(1)})
        EXPECT_FALSE(Guid::isValidGuidStringFormat(text)) << text;
}

TEST(Guid, MakesNew) {
    EXPECT_TRUE(Guid().isNull());
    EXPECT_NE(Guid::generate(), Guid::generate());

    // Python: uuid.uuid5(uuid.NAMESPACE_DNS, "python.org")
    const Guid dns("6ba7b8109dad11d180b400c04fd430c8");
    EXPECT_EQ(Guid::generateByName(dns, "python.org").toString(),
              "886313e13b8a53729b900c9aee199e5d");
}

TEST(GuidList, IsStoredBackToBack) {
    const Guid first = Guid::generate(), second = Guid::generate();
    GuidList list;
    for (const Guid& guid : {first, second, first}) addUnique(list, guid);
    EXPECT_EQ(guidListToBytes(list), std::string(first.bytes()).append(second.bytes()));
    EXPECT_EQ(guidListFromBytes(guidListToBytes(list) + "a rest"), (GuidList{first, second}));
}
