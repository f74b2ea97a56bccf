#include "base/object/dump.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "base/foundation/exception.h"
#include "base/object/object.h"

using namespace zorv;
using testing::HasSubstr;

namespace {

constexpr char GUID_TEXT[] = "<GUID=00112233445566778899aabbccddeeff>";

class Dump : public testing::Test {
protected:
    Dump() {
        std::filesystem::create_directories("/var/velmorix");
        objects.open("/var/velmorix/dc.cache", DBStore::OpenMode::truncate);
        index.open("/var/velmorix/uname.idx", DBStore::OpenMode::truncate);
        const ADObject user(std::string(GUID_TEXT) + ";CN=ann,DC=x");
        user["_passwordHash"] = "hunter2";
        objects.store(user.guid().bytes(), user.getSerialized());
        index.store("ann", user.guid().bytes());
    }
    ~Dump() override { DBStore::closeAll(); }

    std::string shown(const std::function<void(std::ostream&)>& dump) {
        std::ostringstream out;
        dump(out);
        EXPECT_THAT(out.str(), Not(HasSubstr("hunter2")));
        return out.str();
    }

    DBStore objects, index;
};

}  // namespace

TEST_F(Dump, ShowsAllStores) {
    const std::string text = shown([](auto& out) { dumpOneDB(out, "", false); });
    EXPECT_THAT(text, HasSubstr("Dumping /var/velmorix/dc.cache\n"));
    EXPECT_THAT(text, HasSubstr("Key[1]: " + std::string(GUID_TEXT) + "\nADObject: "));
    EXPECT_THAT(text, HasSubstr("CN=ann,DC=x"));
    EXPECT_THAT(text, HasSubstr("Key[1]: ann\n   Value: " + std::string(GUID_TEXT) + "\n"));
    EXPECT_EQ(shown([&](auto& out) { dumpOneDB(out, objects, true); }), "");
}

TEST_F(Dump, FindsTheObjectBehindAnIndexEntry) {
    EXPECT_THAT(shown([](auto& out) { dumpKeyOneDB(out, "/var/velmorix/uname.idx", "ann"); }),
                HasSubstr("CN=ann,DC=x"));
    EXPECT_EQ(shown([](auto& out) { dumpKeyOneDB(out, "/var/velmorix/uname.idx", "bob"); }), "");
}

TEST_F(Dump, TellsDamagedObjects) {
    objects.store("0123456789abcdef", "damaged");
    std::ostringstream out;
    EXPECT_THROW(dumpOneDB(out, objects, true), BadDataException);
    EXPECT_THAT(out.str(), HasSubstr("Error while dumping cache db: Bad length value 36 in"));

    std::string bytes = ADObject("CN=bob,DC=x").getSerialized();
    bytes.pop_back();
    objects.store("0123456789abcdef", bytes);
    EXPECT_THROW(dumpOneDB(out, objects, true), BadDataException);
}

TEST_F(Dump, RefusesEncryptedObjects) {
    objects.store(Guid("ffff0000ffff0000ffff4a7ecacbe440").bytes(), "x");
    const std::string refusal = "Cannot run stowmir on an encrypted cache /var/velmorix/dc.cache\n";
    EXPECT_EQ(shown([&](auto& out) { dumpOneDB(out, objects, true); }), refusal);
}
