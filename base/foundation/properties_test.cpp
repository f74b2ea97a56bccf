#include "base/foundation/properties.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/foundation/exception.h"
#include "base/foundation/setting.h"
#include "base/foundation/test_log.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* CONFIGURATION = "/etc/velmorix/velmorix.conf";

void writeFile(const std::string& path, const std::string& text, mode_t mode = 0644) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << text;
    chmod(path.c_str(), mode);
}

class PropertiesTest : public testing::Test {
protected:
    Properties properties;
};

TEST_F(PropertiesTest, ReadsTypedValues) {
    properties.loadText(
        "yes: TRUE\nno: No\non: on\nempty:\n"
        "hex: 0x10\nhuge: 99999999999\nminus: -7x\n"
        "Key: 1\nKEY: 2\n");
    EXPECT_TRUE(properties.getBool("yes", false));
    EXPECT_FALSE(properties.getBool("no", true));
    EXPECT_TRUE(properties.getBool("on", true));
    EXPECT_FALSE(properties.getBool("on", false));
    EXPECT_EQ(properties.getInt("hex", 5), 0);
    EXPECT_EQ(properties.getUInt("hex", 5), 16u);
    EXPECT_EQ(properties.getInt("huge", 5), INT_MAX);
    EXPECT_EQ(properties.getInt("minus", 5), -7);
    EXPECT_EQ(properties.getInt("empty", 5), 5);
    EXPECT_EQ(properties.getProperty("absent", "x"), "x");
    EXPECT_EQ(properties.getProperty("empty", "x"), "");
    EXPECT_EQ(properties.getMap("k"), (PropertyMap{{"Key", "2"}}));

    std::ostringstream shown;
    properties.store(shown, "All");
    EXPECT_EQ(
        shown.str(),
        "#All\nempty=\nhex=0x10\nhuge=99999999999\nKey=2\nminus=-7x\nno=No\non=on\nyes=TRUE\n");
}

TEST_F(PropertiesTest, GivesDefaultsOnlyToKeysWithoutAValue) {
    properties.loadText("set: mine\nempty:\n");
    for (const char* key : {"SET", "empty", "absent"}) properties.setDefaultValue(key, "default");
    EXPECT_EQ(properties.getMap(""),
              (PropertyMap{{"absent", "default"}, {"empty", "default"}, {"set", "mine"}}));
}

TEST_F(PropertiesTest, ReadsTimes) {
    const struct {
        const char* value;
        int64_t seconds;
    } cases[] = {
        {"10", 600},        {"2h", 7200},
        {"1y", 31'536'000}, {"69y", 69 * 31'536'000L},
        {"1M", 2'628'000},  {"3w", 3 * 604'800},
        {"-1", -1},         {"-1h", -1},
        {"-5", 420},        {"10x", 420},
        {"30 s", 420},      {"", 420},
        {"soon", 420},      {"99999999999999999999y", 100 * 31'536'000L},
    };
    for (const auto& c : cases) {
        properties.setProperty("t", c.value);
        EXPECT_EQ(properties.getTime("t", 'm', 7), c.seconds) << c.value;
    }
    EXPECT_EQ(properties.getTime("absent", 'h', -1), -1);
}

TEST_F(PropertiesTest, KeepsListsUntilTheyChange) {
    properties.loadText("a: x, 'y z'\nnone: ,,\n");
    EXPECT_THAT(*properties.getValueList("a", "d"), ElementsAre("x", "y z"));
    EXPECT_EQ(properties.getValueList("A", "d"), properties.getValueList("a", "e"));
    EXPECT_THAT(*properties.getValueList("none", "d"), IsEmpty());
    EXPECT_THAT(*properties.getValueList("absent", "x"), ElementsAre("x"));
    EXPECT_THAT(*properties.getValueList("absent", "y"), ElementsAre("y"));
    EXPECT_THAT(*properties.getValueList("absent", "x"), ElementsAre("x"));

    properties.setProperty("a", "p q");
    EXPECT_THAT(*properties.getValueList("a", "d"), ElementsAre("d"));
    const ValueList odd = {"p q", "", "r,s", "\t"};
    properties.setValueList("a", odd);
    EXPECT_EQ(*properties.getValueList("a", "d"), odd);

    properties.setValueList("a", {"c", "a", "a"});
    EXPECT_TRUE(properties.addValueList("a", {"b", "a"}));
    EXPECT_THAT(*properties.getValueList("a"), ElementsAre("a", "b", "c"));
    EXPECT_FALSE(properties.addValueList("a", {"b"}));
    EXPECT_FALSE(properties.delValueList("a", {"x"}));
    EXPECT_TRUE(properties.delValueList("a", {"c", "a", "a"}));
    EXPECT_THAT(*properties.getValueList("a"), ElementsAre("b"));
}

TEST_F(PropertiesTest, ReadsListFilesOfRootOnly) {
    const std::string path = "/etc/velmorix/users.list";
    properties.loadText("users: file:" + path + "\n");
    EXPECT_EQ(Properties::getFileNameFromFileReference("file:" + path), path);
    const struct {
        mode_t mode;
        uid_t owner;
        ValueList items;
    } cases[] = {
        {0644, 0, {"ann", "bob b, c\\d", "eve"}},
        {0646, 0, {"nobody"}},
        {0644, 1000, {"nobody"}},
    };
    for (const auto& c : cases) {
        writeFile(path, "\xEF\xBB\xBF# list\n\n ann \r\nbob b, c\\d\n! no\n'eve'", c.mode);
        ASSERT_EQ(chown(path.c_str(), c.owner, 0), 0);
        properties.loadText("");
        EXPECT_EQ(*properties.getValueList("users", "nobody"), c.items) << c.mode;
    }
}

TEST_F(PropertiesTest, TellsALostListFromAnEmptyOne) {
    const std::string path = "/etc/velmorix/denied.list";
    EXPECT_TRUE(properties.getTrustedValueList("denied", "file:" + path)->empty());

    properties.loadText("denied: file:" + path + "\n");
    EXPECT_THROW(properties.getTrustedValueList("denied"), ConfFileException);
    writeFile(path, "ann\n", 0666);
    EXPECT_TRUE(properties.getValueList("denied")->empty());
    EXPECT_THROW(properties.getTrustedValueList("denied"), ConfFileException);
    EXPECT_THROW(properties.addValueList("denied", {"bob"}), ConfFileException);

    writeFile(path, "ann\n", 0644);
    EXPECT_EQ(*properties.getValueList("denied"), ValueList{"ann"});
    EXPECT_EQ(*properties.getTrustedValueList("denied"), ValueList{"ann"});
}

TEST_F(PropertiesTest, KnowsTheHostAndTheEnvironment) {
    saveSetting("host", "web1.example.com", SettingAccess::open);
    saveSetting("zonename", "CN=Sales,CN=Zones,DC=example", SettingAccess::open);
    setenv("CITY", "\"New  York\"", 1);
    properties.loadText(
        "base: /srv\n"
        "a: $JOINNAME $ZONE $SITE\n"
        "b: \"$CITY\"\n"
        "c: '$JOINNAME' \\$ZONE $base/$nothing-\n");
    EXPECT_EQ(properties.getProperty("a"), "web1.example.com Sales <unknown>");
    EXPECT_EQ(properties.getProperty("b"), "New  York");
    EXPECT_EQ(properties.getProperty("c"), "'$JOINNAME' $ZONE /srv/-");
}

TEST(Props, KeepsTheOldConfigurationWhenAReloadFails) {
    writeFile(CONFIGURATION, "a: 1\nb: 2\n");
    EXPECT_EQ(Props(true).getInt("a", 0), 1);
    EXPECT_EQ(Props().getInt("b", 0), 2);
    writeFile(CONFIGURATION, "a: 3\n");
    EXPECT_EQ(Props().getInt("a", 0), 1);
    EXPECT_EQ(Props(true).getInt("a", 0), 3);
    EXPECT_EQ(Props().getInt("b", 0), 0);

    std::filesystem::remove(CONFIGURATION);
    EXPECT_FALSE(Props().reload());
    EXPECT_EQ(Props().getInt("a", 0), 3);
    // What is no file must not hang us.
    mkfifo(CONFIGURATION, 0644);
    EXPECT_FALSE(Props().reload());
    EXPECT_EQ(Props().getInt("a", 0), 3);
    std::filesystem::remove(CONFIGURATION);
}

TEST(PropertiesInTheLog, AreListedAtDebugOnlyWhenAskedFor) {
    const CapturedLog log("DEBUG");
    Properties().loadText("first: 1");
    Properties::setDumpDebug(true);
    Properties().loadText("second: 2");
    Properties::setDumpDebug(false);
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("first")));
    EXPECT_THAT(log.text(), testing::HasSubstr("property: second=2"));
}

}  // namespace
}  // namespace zorv
