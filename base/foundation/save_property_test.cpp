#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "base/foundation/properties.h"

namespace zorv {
namespace {

class SavePropertyTest : public testing::Test {
protected:
    SavePropertyTest() { std::filesystem::create_directories("/etc/velmorix"); }

    void start(const std::string& text, References references = References::expand) {
        std::ofstream(path) << text;
        ASSERT_TRUE(properties.load(path, references));
    }

    std::string saved() {
        EXPECT_EQ(properties.saveProperty(path), 0);
        return content();
    }

    std::string content() const {
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    const std::string path = "/etc/velmorix/save.conf";
    Properties properties;
};

TEST_F(SavePropertyTest, SavesWhatWasChangedBeforeMoreWasLoaded) {
    start("a: 1\nb: 1\n");
    properties.setProperty("a", "2");
    properties.setProperty("b", "2");
    properties.deleteProperty("b");
    properties.loadText("A: 3\nc: 3\n");
    properties.setProperty("d", "4");
    EXPECT_EQ(saved(), "a: 1\n# b: 1\nd: 4\n");
}

TEST_F(SavePropertyTest, ChangesTheLinesOfChangedKeysOnly) {
    start(
        "# Written by hand\n\n\n"
        "a.b:   $HOME  'x'\n"
        "# c.d: example\n"
        "# see the manual\n"
        "#see: nothing\n"
        "long: 1 \\\n  2\n"
        "# e.f: 1 \\\n"
        "a.c: 1\n"
        "gone: 1 \\\n  2\n"
        "LONG: 3\n"
        "last: 1");
    const std::string before = content();
    EXPECT_EQ(saved(), before);

    properties.setProperty("C.D", "x y");
    properties.setProperty("see", "1");
    properties.setProperty("long", "$5");
    properties.setProperty("e.f", "2");
    properties.deleteProperty("gone");
    properties.setValueList("new key", {"a b", "c"});
    EXPECT_EQ(saved(),
              "# Written by hand\n\n\n"
              "a.b:   $HOME  'x'\n"
              "C.D: \"x y\"\n"
              "# see the manual\n"
              "see: 1\n"
              "long: \\$5\n"
              "e.f: 2\n"
              "a.c: 1\n"
              "# gone: 1 \\\n#   2\n"
              "# LONG: 3\n"
              "last: 1\n"
              "\"new\\ key\": \"a b\" c\n");
    EXPECT_FALSE(std::filesystem::exists(path + ".lock"));

    Properties again;
    again.load(path);
    EXPECT_EQ(again.getProperty("long"), "$5");
    EXPECT_EQ(*again.getValueList("new key"), (ValueList{"a b", "c"}));
}

TEST_F(SavePropertyTest, KeepsWhatOthersHaveChangedSinceTheLoad) {
    start("a: 1\nb: 1\n");
    properties.setProperty("a", "2");
    std::ofstream(path) << "a: 1\nb: 5\nc: 6\n";
    EXPECT_EQ(saved(), "a: 2\nb: 5\nc: 6\n");
    std::ofstream(path) << "a: 9\n";
    EXPECT_EQ(saved(), "a: 9\n");
}

TEST_F(SavePropertyTest, BringsMarkedReferencesBack) {
    start("list: $HOME/a b\nother: $SITE\n", References::mark);
    EXPECT_TRUE(properties.addValueList("list", {"$c"}));
    EXPECT_EQ(saved(), "list: $HOME/a \\$c b\nother: $SITE\n");
}

TEST_F(SavePropertyTest, LeavesTheFileWhenItCannotSave) {
    EXPECT_EQ(Properties().saveProperty(path), -1);
    start("a: 1\n");
    properties.setProperty("a", "2");
    EXPECT_EQ(properties.saveProperty("/etc/velmorix/absent.conf"), -1);

    // Somebody else is saving.
    const std::string lock = path + ".lock";
    std::ofstream(lock).flush();
    EXPECT_EQ(properties.saveProperty(path), -1);
    EXPECT_EQ(content(), "a: 1\n");
    // It has died long ago.
    const timespec old[2] = {{1000, 0}, {1000, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, lock.c_str(), old, 0), 0);
    EXPECT_EQ(saved(), "a: 2\n");
    EXPECT_FALSE(std::filesystem::exists(lock));
}

TEST_F(SavePropertyTest, AppendsNothingToALastLineThatEndsWithABackslash) {
    for (const char* text :
         {"users: ann \\\n  bob \\\n", "users: ann bob \\", "users: ann bob \\\r\n"}) {
        start(text);
        properties.setProperty("added", "1");
        Properties again;
        again.loadText(saved());
        EXPECT_EQ(again.getProperty("added"), "1") << text;
        EXPECT_EQ(again.getProperty("users"), "ann bob") << text;
    }
}

}  // namespace
}  // namespace zorv
