#include "base/object/serializer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"

using namespace zorv;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Header fields and N, then `rest`.
std::string form(uint32_t count, std::string_view restInHex) {
    std::string bytes(36, '\0');
    writeUint32LE(&bytes[32], count);
    return bytes + hexToBytes(restInHex);
}

std::string errorOf(std::string bytes) {
    try {
        // Not even for an attribute that isn't there is damage passed over.
        ADObject::fromSerialized(std::move(bytes)).attributeExists("title");
    } catch (const BadDataException& error) {
        EXPECT_EQ(error.rc(), -1);
        return error.what();
    }
    return "none";
}

ADObject sample() {
    const ADObject object("<GUID=00112233445566778899aabbccddeeff>;CN=a,DC=b");
    object["objectClass"] = ADAttribute::Values{"top", "user"};
    object["description"] = "";
    object["Custom"] = std::string("\0\xff", 2);
    object["jpegPhoto"] = std::string(100000, 'x');
    object["uSNChanged"] = 1LL << 40;
    return object;
}

void expectSame(const ADObject& a, const ADObject& b) {
    ASSERT_EQ(std::distance(a.begin(), a.end()), std::distance(b.begin(), b.end()));
    for (const auto& [name, attribute] : a) {
        EXPECT_TRUE(b.attributeExists(name)) << name;
        EXPECT_EQ(attribute, b[name]) << name;
    }
}

}  // namespace

TEST(Serializer, WritesTheStoredFormat) {
    ADObject object;
    object.setAcquired(0x01020304);
    object.setGuid(Guid("00112233445566778899aabbccddeeff"));
    object.setUsn(0x0102030405060708);
    object.setIndexed(true);
    const std::string header =
        "04030201"
        "00112233445566778899aabbccddeeff"
        "0807060504030201"
        "01000000";
    EXPECT_EQ(toHex(object.getSerialized()), header + "00000000");

    object["cn"] = "x";
    EXPECT_EQ(toHex(object.getSerialized()), header +
                                                 "01000000"
                                                 "28000000"
                                                 "93010080"
                                                 "01000000"
                                                 "01000000"
                                                 "78");
}

TEST(Serializer, OrdersNamesByTheirBytes) {
    ADObject object;
    for (const char* name : {"cn", "_dn", "Zone", "alias", "_Gid"}) object[name] = "x";
    const ADSerializer form(object.getSerialized());
    std::vector<std::string> names;
    for (size_t i = 0; i < form.size(); ++i) names.emplace_back(form.name(i));
    EXPECT_THAT(names, ElementsAre("Zone", "_Gid", "_dn", "alias", "cn"));
}

TEST(Serializer, ObjectsComeBackTheSame) {
    const ADObject object = sample();
    object.setIndexed(true);
    const ADObject read = ADObject::fromSerialized(object.getSerialized());
    EXPECT_EQ(read.guid(), object.guid());
    EXPECT_EQ(read.getAcquired(), object.getAcquired());
    EXPECT_EQ(read.getUsn(), 1LL << 40);
    EXPECT_TRUE(read.isIndexed());
    expectSame(object, read);
}

TEST(Serializer, UnchangedBytesAreKept) {
    const std::string bytes = sample().getSerialized();
    const ADObject read = ADObject::fromSerialized(bytes);
    const char* const before = read.getSerialized().data();
    EXPECT_EQ(read.getString("objectClass"), "top");
    EXPECT_EQ(read.getString("title"), "");
    read.deSerialize();
    EXPECT_EQ(read.getSerialized().data(), before);
    EXPECT_EQ(read.getSerialized(), bytes);

    read.setUsn(7);
    read.setGuid(Guid());
    EXPECT_EQ(read.getSerialized().data(), before);
    EXPECT_EQ(ADObject::fromSerialized(read.getSerialized()).getUsn(), 7);
    EXPECT_TRUE(ADObject::fromSerialized(read.getSerialized()).guid().isNull());
}

// Each change is made to the object in memory and to one read from bytes, in each state of reading.
TEST(Serializer, ChangesOfEveryKindSurvive) {
    const struct {
        const char* what;
        void (*make)(const ADObject&);
    } changes[] = {
        {"new value", [](const ADObject& o) { o["description"] = "new"; }},
        {"added value", [](const ADObject& o) { o["objectclass"] += "person"; }},
        {"removed value",
         [](const ADObject& o) { o["objectClass"].erase(o["objectClass"].begin()); }},
        {"new attribute", [](const ADObject& o) { o["sn"] = "new"; }},
        {"empty attribute", [](const ADObject& o) { o["sn"]; }},
        {"first erased", [](const ADObject& o) { o.erase("CUSTOM"); }},
        {"middle erased", [](const ADObject& o) { o.erase("jpegPhoto"); }},
        {"last erased", [](const ADObject& o) { o.erase("uSNChanged"); }},
        {"changed, then erased", [](const ADObject& o) { o["_dn"] = "x", o.erase("_dn"); }},
        {"erased, then made again", [](const ADObject& o) { o.erase("_dn"), o["_dn"] = "x"; }},
        {"all erased",
         [](const ADObject& o) {
             while (o.begin() != o.end()) o.erase(o.begin()->first);
         }},
    };
    void (*const reads[])(const ADObject&) = {
        [](const ADObject&) {},
        [](const ADObject& o) { o["objectClass"], o["Custom"]; },
        [](const ADObject& o) { o.deSerialize(); },
        [](const ADObject& o) { o.deSerialize(true); },
    };
    for (const auto& change : changes) {
        const ADObject expected = sample();
        change.make(expected);
        for (const auto read : reads) {
            SCOPED_TRACE(change.what);
            const ADObject object = ADObject::fromSerialized(sample().getSerialized());
            read(object);
            change.make(object);
            object.setUsn(expected.getUsn());
            const ADObject again = ADObject::fromSerialized(object.getSerialized());
            expectSame(expected, again);
            expectSame(expected, object);
        }
    }
}

TEST(Serializer, ErasingLeavesWhatWritingWouldGive) {
    const ADObject object = ADObject::fromSerialized(sample().getSerialized());
    const ADObject expected = sample();
    for (const char* name : {"Custom", "description", "uSNChanged"}) {
        EXPECT_TRUE(object.erase(name));
        expected.erase(name);
        expected.setUsn(object.getUsn());
        EXPECT_EQ(object.getSerialized(), expected.getSerialized());
    }
}

TEST(Serializer, DamageIsAnErrorWithItsReason) {
    const struct {
        std::string bytes;
        const char* error;
    } cases[] = {
        {std::string(35, '\0'), "Bad length value 36 in serialized object, size:35."},
        {form(1, ""), "Bad offset value 40 in serialized object, size:36."},
        {form(0xffffffff, ""), "Bad offset value 17179869216 in"},
        // The table points elsewhere.
        {form(1,
              "29000000"
              "93010080"
              "00000000"),
         "Bad offset value 41 in"},
        {form(1,
              "ffffffff"
              "93010080"
              "00000000"),
         "Bad offset value 4294967295 in"},
        // Two values promised, one there.
        {form(1,
              "28000000"
              "93010080"
              "02000000"
              "0f000080"),
         "Bad length value 4 in"},
        {form(1,
              "28000000"
              "93010080"
              "01000000"
              "05000000"
              "61"),
         "Bad length value 5 in"},
        {form(1,
              "28000000"
              "ffffff7f"
              "01000000"),
         "Bad length value 2147483647 in"},
        {form(1,
              "28000000"
              "93010080"
              "01000000"
              "0f270080"),
         "Bad index value 9999 in serialized object, size:531."},
        {form(1,
              "28000000"
              "13020080"
              "00000000"),
         "Bad index value 531 in"},
        {form(1,
              "28000000"
              "93010080"
              "00000000"
              "00"),
         "Bad offset value 48 in"},
    };
    for (const auto& c : cases) EXPECT_THAT(errorOf(c.bytes), HasSubstr(c.error));
    // A count with the top bit set means no values.
    const ADObject object = ADObject::fromSerialized(form(1,
                                                          "28000000"
                                                          "93010080"
                                                          "ffffffff"));
    EXPECT_TRUE(object.attributeExists("cn"));
    EXPECT_THAT(object["cn"], IsEmpty());
}

// Whatever byte is damaged, an object is read whole or refused.
TEST(Serializer, LetsAnAssertionShowADamagedObject) {
    std::string bytes(sample().getSerialized());
    bytes.pop_back();
    const ADObject damaged = ADObject::fromSerialized(bytes);
    EXPECT_NO_THROW(ADObjAssert(damaged, false, "false"));
    EXPECT_THROW(damaged.attributeExists("title"), BadDataException);
}

TEST(Serializer, EveryCutIsNoticed) {
    ADObject object = sample();
    object.erase("jpegPhoto");
    const std::string bytes = object.getSerialized();
    for (size_t length = 0; length < bytes.size(); ++length)
        EXPECT_NE(errorOf(bytes.substr(0, length)), "none") << length;
}
