#include "base/foundation/property_syntax.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <random>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(PropertySyntax, SplitsLinesIntoKeyAndValue) {
    const struct {
        std::string_view line, key, value;
    } cases[] = {
        {"key=v", "key", "v"},
        {"key: v", "key", "v"},
        {"key v", "key", "v"},
        {"key = v", "key", "v"},
        {"key:=v", "key", "v"},
        {"key\t=v", "key", "v"},
        {"key  = v", "key", "= v"},
        {"key := v", "key", ":= v"},
        {"key", "key", ""},
        {"key:", "key", ""},
        {"key:=", "key", ""},
        {"   key: v\r", "key", "v"},
        {"a\\:b: c", "a:b", "c"},
        {"a\\ b=c", "a b", "c"},
        {"\"a\\ b\"=c", "a b", "c"},
        {"  # x", "#", "x"},
        {":x y", ":x", "y"},
        {"a: x # y", "a", "x # y"},
        {"a:   ", "a", ""},
        {"a = x \t  y ", "a", "x y"},
        {"a = x\\ ", "a", "x "},
        {"a = \"x  y\"", "a", "x  y"},
        {"a = 'x  y' ", "a", "x  y"},
        {"a = \"x\\ty\"", "a", "x\ty"},
        {"a = \\x41", "a", "A"},
        {"a = x\\\\", "a", "x\\"},
        {"a = \"x\" \"y\"", "a", "\"x\" \"y\""},
        {"a = \"x\\\"y\"", "a", "x\"y"},
        {"a = 'x\\y'", "a", "x\\y"},
        {"a = it\\'s  so", "a", "it's so"},
        {"a = \\x4", "a", "\\x4"},
    };
    for (const auto& c : cases) {
        const auto property = getPropertyFromLine(c.line);
        ASSERT_TRUE(property) << c.line;
        EXPECT_EQ(property->key, c.key) << c.line;
        EXPECT_EQ(plainValue(property->value), c.value) << c.line;
    }
    for (const char* line : {"", "  \t", "# a: b", "! a: b", "\"\": x"})
        EXPECT_FALSE(getPropertyFromLine(line)) << line;
}

TEST(PropertySyntax, JoinsContinuedLines) {
    std::string_view text =
        "a: one \\\n   two\n"
        "b: x\\\\\n"
        "# comment\\\n"
        "c: y\n"
        "\n"
        "last\\";
    EXPECT_EQ(getLine(text), "a: one     two");
    EXPECT_EQ(getLine(text), "b: x\\\\");
    std::string_view again = text;
    EXPECT_EQ(getLine(text), "# comment\\");
    EXPECT_EQ(getLine(again, true), "# comment\\");
    EXPECT_EQ(getLine(text), "c: y");
    EXPECT_EQ(getLine(text), "");
    EXPECT_EQ(getLine(text), "last\\");
    EXPECT_TRUE(text.empty());

    text =
        "\xEF\xBB\xBF"
        "a: one \\\r\n   two\r\n";
    EXPECT_EQ(getLine(text), "a: one     two");

    text = "# a: 1 \\\n#  2\nb";
    EXPECT_EQ(getLine(text, true), "# a: 1    2");
    EXPECT_EQ(text, "b");
}

TEST(PropertySyntax, SplitsLists) {
    EXPECT_THAT(splitValueList("a, b  c,,d"), ElementsAre("a", "b", "c", "d"));
    EXPECT_THAT(splitValueList("\"x y\",z"), ElementsAre("x y", "z"));
    EXPECT_THAT(splitValueList("a\\,b \"\" 'c, d'"), ElementsAre("a,b", "", "c, d"));
    EXPECT_THAT(splitValueList("a \"b, c"), ElementsAre("a", "\"b, c"));
    EXPECT_THAT(splitValueList("o'b, o\\'c, 'd e' o'f\\ g"),
                ElementsAre("o'b", "o'c", "d e", "o'f g"));
    EXPECT_THAT(splitValueList(" ,, "), IsEmpty());
}

TEST(PropertySyntax, ExpandsReferences) {
    const auto valueOf = [](const std::string& name) { return "<" + name + ">"; };
    const struct {
        std::string_view value, expanded;
    } cases[] = {
        {"$HOME/x", "<HOME>/x"},     {"'$HOME'", "'$HOME'"},
        {"\"$HOME\"", "\"<HOME>\""}, {"\\$HOME", "\\$HOME"},
        {"$$a_1", "<a_1>"},          {"$1abc", "<1>abc"},
        {"\\\\$a", "\\\\<a>"},       {"a$", "a"},
        {"it\\'s $a", "it\\'s <a>"},
    };
    for (const auto& c : cases) EXPECT_EQ(expandReferences(c.value, valueOf), c.expanded);
}

TEST(PropertySyntax, BringsMarkedReferencesBack) {
    const struct {
        std::string_view value, marked;
    } cases[] = {
        {"$HOME/x", "$HOME$/x"}, {"'$x'", "'$$x'"}, {"\\$x", "\\$\\$x"},
        {"a$", "a$$"},           {"a$-b", "a$$-b"}, {"\"$a $b\"", "\"$a$ $b$\""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(markReferences(c.value), c.marked);
        EXPECT_EQ(unmarkReferences(c.marked), c.value);
    }
    // The name must not swallow what follows it.
    EXPECT_EQ(unmarkReferences("$a$bc"), "$a\\x62c");
}

// Texts out of all characters that mean something, and some that don't.
class RandomText {
public:
    std::string operator()() {
        static constexpr std::string_view CHARACTERS = "ab1_ \t\n\r\v\f\"'\\$,:=#!xnt\x01\xc3";
        std::string text(std::uniform_int_distribution(0, 12)(m_random), 0);
        for (char& c : text)
            c = CHARACTERS[std::uniform_int_distribution<size_t>(0,
                                                                 CHARACTERS.size() - 1)(m_random)];
        return text;
    }

private:
    std::mt19937 m_random{20240229};
};

TEST(PropertySyntax, EscapedTextReadsBackUnchanged) {
    const auto valueOf = [](const std::string&) { return std::string("wrong"); };
    RandomText text;
    for (int i = 0; i < 20000; ++i) {
        const std::string key = text() + "k", value = text(), item = text() + "i";
        const std::string written = escapeKey(key) + ": " + escapeValue(value) + "\n";
        std::string_view line = written;
        const auto property = getPropertyFromLine(getLine(line));
        ASSERT_TRUE(property) << written;
        ASSERT_EQ(property->key, key) << written;
        ASSERT_EQ(plainValue(expandReferences(property->value, valueOf)), value) << written;

        const std::string list = "k: " + escapeValue(item) + " " + escapeValue(item + "2");
        const auto read = getPropertyFromLine(list);
        ASSERT_THAT(splitValueList(expandReferences(read->value, valueOf)),
                    ElementsAre(item, item + "2"))
            << list;
    }
}

TEST(PropertySyntax, MarkedTextReadsBackUnchanged) {
    static constexpr const char* PIECES[] = {"$HOME", "$1", "$", "\\$", "\\\\", "a", "_", " ", ","};
    std::mt19937 random{20240229};
    for (int i = 0; i < 20000; ++i) {
        std::string text;
        for (int pieces = random() % 8; pieces > 0; --pieces)
            text += PIECES[random() % std::size(PIECES)];
        if (random() % 2) text = "\"" + text + "\"";
        const auto read = [](const std::string& line) {
            return plainValue(markReferences(getPropertyFromLine(line)->value));
        };
        const std::string value = read("k: " + text);
        const std::string written = "k: " + unmarkReferences(escapeValue(value, References::mark));
        ASSERT_EQ(read(written), value) << text << "\n" << written;
    }
}

TEST(PropertySyntax, TakesTimeInProportionToTheText) {
    std::string text = "k: ";
    while (text.size() < 1'000'000) text += "name\\\\\\ \"a b\" $x, 'c' \\\n";
    std::string_view rest = text;
    const auto start = std::chrono::steady_clock::now();
    const auto property = getPropertyFromLine(getLine(rest));
    EXPECT_GT(splitValueList(markReferences(property->value)).size(), 100'000u);
    // A test of each position against all that stands before it would take minutes.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

}  // namespace
}  // namespace zorv
