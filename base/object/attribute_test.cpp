#include "base/object/attribute.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "base/foundation/exception.h"

using namespace zorv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

ADAttribute named(std::string_view name, const ADAttribute& values) {
    ADAttribute attribute = ADAttribute::withName(name);
    attribute = values;
    return attribute;
}

std::string dumped(const ADAttribute& attribute) {
    std::ostringstream out;
    attribute.dump(out);
    return out.str();
}

template <class Convert>
std::string failureOf(Convert convert) {
    try {
        convert();
    } catch (const SystemException& error) {
        EXPECT_EQ(error.rc(), 1);
        return error.what();
    }
    return "none";
}

}  // namespace

TEST(Attribute, TakesValuesOfManyTypes) {
    EXPECT_THAT(ADAttribute("x"), ElementsAre("x"));
    EXPECT_THAT(ADAttribute(""), IsEmpty());
    EXPECT_THAT(ADAttribute(std::string("a\0b", 3)), ElementsAre(std::string("a\0b", 3)));
    EXPECT_THAT(ADAttribute(true), ElementsAre("TRUE"));
    EXPECT_THAT(ADAttribute(false), ElementsAre("FALSE"));
    EXPECT_THAT(ADAttribute(-7), ElementsAre("-7"));
    EXPECT_THAT(ADAttribute(4294967295u), ElementsAre("4294967295"));
    EXPECT_THAT(ADAttribute(INT64_MIN), ElementsAre("-9223372036854775808"));
    EXPECT_THAT(ADAttribute(ADAttribute::Values{"a", "", "a"}), ElementsAre("a", "", "a"));
}

TEST(Attribute, ConvertsItsFirstValue) {
    EXPECT_EQ(std::string(ADAttribute(ADAttribute::Values{"a", "b"})), "a");
    EXPECT_EQ(ADAttribute("12abc").toInt(), 12);
    EXPECT_EQ(ADAttribute("0x10").toUInt(), 16u);
    EXPECT_EQ(ADAttribute("-9223372036854775808").toInt64(), INT64_MIN);
    EXPECT_TRUE(ADAttribute("True").toBool());
    EXPECT_FALSE(ADAttribute("yes").toBool());
    EXPECT_EQ(failureOf([] { named("cn", "").toInt(); }), "ADAttribute 'cn' is empty");
}

TEST(Attribute, ReadsGeneralizedTimeInAnyTimeZone) {
    setenv("TZ", "America/New_York", 1);
    tzset();
    EXPECT_EQ(ADAttribute("20201221130500.0Z").toTime(), 1608555900);
    EXPECT_EQ(ADAttribute("19700101000000.0Z").toTime(), 0);
    for (const char* text : {"2020-12-21", "19691231235959.0Z", "20201221130500.0Zx",
                             "20201321130500.0Z", "2020122113050 .0Z"})
        EXPECT_EQ(failureOf([&] { named("whenCreated", text).toTime(); }),
                  "ADAttribute 'whenCreated' is not a UTC time, time value is " +
                      std::string(text) + " ");
}

TEST(Attribute, KnowsWhatWasChanged) {
    using From = ADAttribute::From;
    ADAttribute attribute = ADAttribute::withName("cn");
    attribute.addVal("read", From::serialized);
    EXPECT_FALSE(attribute.isDirty());
    EXPECT_TRUE(attribute.isSerialClean());
    attribute += "";
    attribute.addCList(" , ");
    EXPECT_TRUE(attribute.isSerialClean()) << "nothing was added";

    attribute.addCList(" a, ,b ,", From::directory);
    EXPECT_THAT(attribute, ElementsAre("read", "a", "b"));
    EXPECT_FALSE(attribute.isDirty());
    EXPECT_FALSE(attribute.isSerialClean());

    const auto change = [&](auto how) {
        attribute.setClean();
        attribute.setSerialClean(true);
        how();
        EXPECT_TRUE(attribute.isDirty());
        EXPECT_FALSE(attribute.isSerialClean());
    };
    change([&] { attribute += "c"; });
    change([&] { attribute.erase(attribute.begin()); });
    change([&] { attribute += ADAttribute::Values{"d"}; });
    EXPECT_THAT(attribute, ElementsAre("a", "b", "c", "d"));
    change([&] { attribute = named("sn", "e"); });
    EXPECT_THAT(attribute, ElementsAre("e"));
    EXPECT_EQ(attribute.name(), "cn");
    change([&] { attribute.clear(); });
    change([&] { attribute = ""; });
    EXPECT_THAT(attribute, IsEmpty());
}

TEST(Attribute, DumpHidesSecrets) {
    setenv("TZ", "UTC", 1);
    tzset();
    EXPECT_EQ(dumped(named("cn", ADAttribute::Values{"a", "\x01\xff"})), "cn(d):a,01ff\n");
    EXPECT_EQ(dumped(named("_hashTimestamp", 86400)),
              "_hashTimestamp(d):Fri Jan  2 00:00:00 1970 86400\n");
    for (const char* name : {"_passwordHash", "unixuserpassword", "unicodePwd"})
        EXPECT_EQ(dumped(named(name, "hunter2")), std::string(name) + "(d):***\n");
    EXPECT_THAT(failureOf([] { named("unicodePwd", "hunter2").toTime(); }),
                testing::Not(testing::HasSubstr("hunter2")));
}
