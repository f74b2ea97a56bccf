// The agent's and the audit product's configuration have nearly the same syntax. One table shows
// where their readers agree and where they don't.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <clocale>
#include <fstream>
#include <functional>

#include "client/properties.h"
#include "client/properties2.h"
#include "client/session.h"
#include "client/value_text.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Items = std::vector<std::string>;

const char NONE[] = "(none)";

void writeFile(const std::string& path, const std::string& text, mode_t mode = 0644) {
    mkdir("/var/velmorix", 0755);
    unlink(path.c_str());
    std::ofstream(path) << text;
    chmod(path.c_str(), mode);
}

std::string readFileText(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The agent's reader; what it is asked must succeed.
class Agent {
public:
    explicit Agent(std::string_view text) {
        m_properties.parse(text, {}, m_status);
        check();
    }
    std::string value(std::string_view key) {
        const auto value = m_properties.GetProperty(key, m_status);
        check();
        return value.value_or(NONE);
    }
    Items list(std::string_view key) {
        Items items = m_properties.GetValueList(key, m_status);
        check();
        return items;
    }
    int32_t time(std::string_view key, char unit, int32_t otherwise) {
        return m_properties.GetPropertyTime(key, unit, otherwise, m_status);
    }
    int32_t number(std::string_view key, int32_t otherwise) {
        return m_properties.GetPropertyInt(key, otherwise, m_status);
    }
    bool flag(std::string_view key, bool otherwise) {
        return m_properties.GetPropertyBool(key, otherwise, m_status);
    }
    bool has(std::string_view key, std::string_view text, bool wildcards) {
        return m_properties.IsStringInPropertyList(key, text, "", wildcards, m_status);
    }
    bool has(std::string_view key, int32_t number) {
        return m_properties.IsIntegerInPropertyList(key, number, "", m_status);
    }
    Items keys(std::string_view prefix) { return m_properties.GetPropertyKeys(prefix, m_status); }

private:
    void check() const { EXPECT_EQ(m_status, CPROPS_SUCCESS); }

    CProperties m_properties;
    CPropsStatus m_status;
};

Items auditList(const CProperties2& properties, std::string_view key,
                std::string_view otherwise = "") {
    int status;
    Items items = properties.getValueList(key, otherwise, status);
    EXPECT_EQ(status, 0);
    return items;
}

TEST(Configuration, ReadsLines) {
    writeFile("/var/velmorix/kset.domain", "corp.test\n");
    writeFile("/var/velmorix/kset.zonename", "CN=main,CN=zones,DC=corp");
    setenv("PLACE", "here", 1);
    const struct {
        std::string text;
        std::string agent;
        Items agentList;
        std::string audit;
        Items auditList;
    } cases[] = {
        {"key: one", "one", {"one"}, "one", {"one"}},
        {"key=one", "one", {"one"}, "one", {"one"}},
        {"key = one", "one", {"one"}, "one", {"one"}},
        {"key one", "one", {"one"}, "one", {"one"}},
        {"key:=one", "one", {"one"}, "one", {"one"}},
        {"key\t=one  ", "one", {"one"}, "one", {"one"}},
        {"  key: one", "one", {"one"}, "one", {"one"}},
        {"key : one", ": one", {":", "one"}, ": one", {":", "one"}},
        {"key  = one", "= one", {"=", "one"}, "= one", {"=", "one"}},
        {"key: one\nkey: two", "two", {"two"}, "two", {"two"}},
        {"KEY: one", NONE, {}, "one", {"one"}},
        {"# key: one", NONE, {}, NONE, {}},
        {"!key: one", NONE, {}, NONE, {}},
        {"key:", "", {}, "", {}},
        {"other\nkey: one", "one", {"one"}, "one", {"one"}},
        {"key", NONE, {}, NONE, {}},
        {"k\\:ey: x\nkey: one", "one", {"one"}, "one", {"one"}},
        // Lines that go on
        {"key: one\\\n   two", "one two", {"one", "two"}, "one two", {"one", "two"}},
        {"key: one\\\\\ntwo: x", "one\\", {"one\\"}, "one\\", {"one\\"}},
        {"# a comment\\\nkey: one", "one", {"one"}, "one", {"one"}},
        // Lists
        {"key: a, b  c", "a, b  c", {"a", "b", "c"}, "a, b c", {"a", "b", "c"}},
        {"key: a\\,b c\\ d", "a,b c d", {"a,b", "c d"}, "a,b c d", {"a,b", "c d"}},
        // Quotes
        {"key: \"x  y\"", "x  y", {"x  y"}, "x  y", {"x  y"}},
        {"key: \"Smith, John\" b",
         "Smith, John b",
         {"Smith, John", "b"},
         "\"Smith, John\" b",
         {"Smith, John", "b"}},
        {"key: 'x  y'", "'x  y'", {"'x", "y'"}, "x  y", {"x  y"}},
        {"key: 'a\\b'", "'ab'", {"'ab'"}, "a\\b", {"a\\b"}},
        {"key: \"a\\\\b\"", "a\\\\b", {"a\\\\b"}, "a\\b", {"a\\b"}},
        // Escapes
        {"key: a\\tb", "a\tb", {"a\tb"}, "a\tb", {"a", "b"}},
        {"key: a\\x2Cb", "ax2Cb", {"ax2Cb"}, "a,b", {"a,b"}},
        // Variables
        {"key: $DOMAIN/x", "corp.test/x", {"$DOMAIN/x"}, "$DOMAIN$/x", {"$DOMAIN$/x"}},
        {"key: $ZONE", "main", {"$ZONE"}, "$ZONE$", {"$ZONE$"}},
        {"key: $PLACE", "here", {"$PLACE"}, "$PLACE$", {"$PLACE$"}},
        {"key: $other.key\nother.key: 1 $last\nlast: 2",
         "1 2",
         {"$other.key"},
         "$other$.key",
         {"$other$.key"}},
        {"key: $key", "$key", {"$key"}, "$key$", {"$key$"}},
        {"key: \\$PLACE", "$PLACE", {"$PLACE"}, "$$PLACE", {"$$PLACE"}},
    };
    for (const auto& c : cases) {
        Agent agent(c.text);
        EXPECT_EQ(agent.value("key"), c.agent) << c.text;
        EXPECT_EQ(agent.list("key"), c.agentList) << c.text;
        CProperties2 audit;
        ASSERT_EQ(audit.loadFromText(c.text), 0);
        EXPECT_EQ(audit.getProperty("key").value_or(NONE), c.audit) << c.text;
        EXPECT_EQ(auditList(audit, "key"), c.auditList) << c.text;
    }
}

TEST(Configuration, ReadsNumbersTimesAndFlags) {
    const int32_t otherwise = 7;
    const struct {
        std::string value;
        int32_t agentInt, auditInt;
        uint32_t auditUInt;
        int32_t agentMinutes, auditMinutes;  // seconds, where the value has no unit of its own
    } cases[] = {
        {"12", 12, 12, 12, 720, 720},
        {"12abc", 12, 12, 12, 420, 420},
        {"0x10", 16, 0, 16, 420, 420},
        {"abc", 7, 0, 0, 420, 420},
        {"10s", 10, 10, 10, 10, 10},
        {"2h", 2, 2, 2, 7200, 7200},
        {"1M", 1, 1, 1, 2628000, 2628000},
        {"-1", -1, -1, 4294967295, 420, -1},
        {"-5h", -5, -5, 4294967295, 420, 420},
        {"99999999999", 7, 2147483647, 4294967295, -1, 2147483647},
        {"100y", 100, 100, 100, -1, 2147483647},
    };
    for (const auto& c : cases) {
        Agent agent("key: " + c.value);
        CProperties2 audit;
        audit.loadFromText("key: " + c.value);
        int status;
        EXPECT_EQ(agent.number("key", otherwise), c.agentInt) << c.value;
        EXPECT_EQ(audit.getInt("key", otherwise), c.auditInt) << c.value;
        EXPECT_EQ(audit.getUInt("key", otherwise), c.auditUInt) << c.value;
        EXPECT_EQ(agent.time("key", 'm', otherwise), c.agentMinutes) << c.value;
        EXPECT_EQ(audit.getTime("key", 'm', otherwise, status), c.auditMinutes) << c.value;
        EXPECT_EQ(status, c.value == "-5h" ? -EINVAL : 0) << c.value;
    }
    const struct {
        std::string value;
        bool isAgents, isAudits;
    } flags[] = {{"Yes", true, true},
                 {"TRUE", true, true},
                 {"1", true, true},
                 {"y", true, false},
                 {"on", false, false}};
    for (const auto& c : flags) {
        Agent agent("key: " + c.value + "\nno: No");
        CProperties2 audit;
        audit.loadFromText("key: " + c.value + "\nno: No");
        EXPECT_EQ(agent.flag("key", false), c.isAgents) << c.value;
        EXPECT_EQ(audit.getBool("key", false), c.isAudits) << c.value;
        EXPECT_FALSE(agent.flag("no", true));
        EXPECT_FALSE(audit.getBool("no", true));
    }
}

// Programs that look users up have whatever locale they like. In Turkish "I" is not the capital of
// "i"; the real locale takes seconds to make.
TEST(Configuration, MeansTheSameInEveryLocale) {
    writeFile("/tmp/letters",
              "LC_CTYPE\nupper <U0041>;<U0049>\nlower <U0061>;<U0069>\n"
              "toupper (<U0061>,<U0041>)\ntolower (<U0041>,<U0061>)\nEND LC_CTYPE\n");
    // It warns that the other categories are missing, and fails then.
    EXPECT_NE(system("localedef -c -i /tmp/letters /tmp/odd >/tmp/warnings 2>&1"), -1);
    setenv("LOCPATH", "/tmp", 1);
    ASSERT_TRUE(setlocale(LC_CTYPE, "odd"));
    ASSERT_NE(tolower('I'), 'i');
    CProperties2 audit;
    audit.loadFromText("USER.IGNORE: x");
    EXPECT_EQ(audit.getProperty("user.ignore"), "x");
    EXPECT_EQ(SignStringToSignSetting("REQUIRED"), SKEIN2_MSG_SIGNING_REQUIRED);
    setlocale(LC_CTYPE, "C");
}

TEST(Configuration, ReadsListsFromFiles) {
    const struct {
        const char* what;
        std::string path;
        mode_t mode;
        CPropsStatus agentStatus;
        int auditStatus;
    } cases[] = {
        {"trusted", "/tmp/list", 0644, CPROPS_SUCCESS, 0},
        {"writable by others", "/tmp/list", 0666, CPROPS_NOT_TRUSTED, -ECANCELED},
        {"missing", "/tmp/none", 0644, CPROPS_MISSING, -ENOENT},
    };
    for (const auto& c : cases) {
        writeFile("/tmp/list", "# users\njoe, ann\n\n\"a b\"\n", c.mode);
        const std::string text = "key: file:" + c.path;
        CProperties agent;
        CPropsStatus agentStatus;
        agent.parse(text, {}, agentStatus);
        const Items agentItems = agent.GetValueList("key", agentStatus);
        EXPECT_EQ(agentStatus, c.agentStatus) << c.what;
        EXPECT_EQ(agent.GetProperty("key", agentStatus).has_value(),
                  c.agentStatus == CPROPS_SUCCESS);

        CProperties2 audit;
        audit.loadFromText(text);
        int auditStatus;
        const Items auditItems = audit.getValueList("key", "root", auditStatus);
        EXPECT_EQ(auditStatus, c.auditStatus) << c.what;
        audit.getValueList("key", "file:/tmp/none", auditStatus);
        EXPECT_EQ(auditStatus, c.auditStatus) << c.what << " and no default either";
        if (c.agentStatus == CPROPS_SUCCESS) {
            EXPECT_THAT(agentItems, ElementsAre("joe, ann", "a b")) << "an item is a line";
            EXPECT_THAT(auditItems, ElementsAre("joe", "ann", "a", "b")) << "an item is a word";
        } else {
            EXPECT_THAT(agentItems, IsEmpty());
            EXPECT_THAT(auditItems, ElementsAre("root")) << "the default";
        }
    }
}

TEST(Configuration, FailsWhenAnyVariableOfAValueFails) {
    CProperties properties;
    CPropsStatus status;
    properties.parse("key: $broken $sound\nbroken: file:/tmp/none\nsound: 1", {}, status);
    EXPECT_EQ(properties.GetProperty("key", status), std::nullopt);
    EXPECT_EQ(status, CPROPS_MISSING);
}

TEST(Configuration, FindsTextsAndNumbersInLists) {
    Agent agent("names: joe !ann an* a*c\nnumbers: 5, 10 - 20,30-40");
    const struct {
        const char* text;
        bool plain, wildcards;
    } texts[] = {{"joe", true, true},   {"Joe", false, false}, {"ann", false, false},
                 {"anna", false, true}, {"an*", true, true},   {"abc", false, true},
                 {"abcb", false, false}};
    for (const auto& c : texts) {
        EXPECT_EQ(agent.has("names", c.text, false), c.plain) << c.text;
        EXPECT_EQ(agent.has("names", c.text, true), c.wildcards) << c.text;
    }
    EXPECT_FALSE(Agent("names: *").has("names", "", true)) << "an empty name is in no list";
    for (const int number : {5, 10, 15, 20, 40}) EXPECT_TRUE(agent.has("numbers", number));
    for (const int number : {0, 6, 21, 41}) EXPECT_FALSE(agent.has("numbers", number));
    EXPECT_THAT(agent.keys("n"), ElementsAre("numbers", "names"));

    CProperties2 audit;
    audit.loadFromText("names: joe ann");
    int status;
    EXPECT_TRUE(audit.isStringInPropertyList("names", "ann", "", status));
    EXPECT_FALSE(audit.isStringInPropertyList("names", "ANN", "", status));
    EXPECT_TRUE(audit.isStringInPropertyList("others", "root", "bin, root", status));
}

TEST(Configuration, TrustsOnlyFilesOfRoot) {
    writeFile("/tmp/conf", "key: value\n");
    const struct {
        const char* what;
        std::function<void()> prepare;
        CPropsStatus agentStatus;
        int auditStatus;
    } cases[] = {
        {"root's", [] {}, CPROPS_SUCCESS, 0},
        {"writable by others", [] { chmod("/tmp/conf", 0666); }, CPROPS_NOT_TRUSTED, -ECANCELED},
        {"another user's",
         [] {
             chmod("/tmp/conf", 0644);
             if (chown("/tmp/conf", 1000, 0) != 0) FAIL();
         },
         CPROPS_NOT_TRUSTED, -ECANCELED},
        {"missing", [] { unlink("/tmp/conf"); }, CPROPS_MISSING, -ENOENT},
    };
    CProperties2 audit;
    for (const auto& c : cases) {
        c.prepare();
        CPropsStatus status;
        EXPECT_EQ(LoadProperties("/tmp/conf", status) != nullptr, c.agentStatus == CPROPS_SUCCESS);
        EXPECT_EQ(status, c.agentStatus) << c.what;
        EXPECT_EQ(LoadPropertiesWithoutSecurity("/tmp/conf", status) != nullptr,
                  c.agentStatus != CPROPS_MISSING)
            << c.what;
        EXPECT_EQ(audit.loadFromFile("/tmp/conf"), c.auditStatus) << c.what;
        EXPECT_EQ(audit.getPropertyWithDefault("key", "default"),
                  c.auditStatus == 0 ? "value" : "default")
            << c.what;
    }
}

TEST(AuditConfiguration, ReplacesVariablesWhenAsked) {
    writeFile("/var/velmorix/kset.domain", "corp.test");
    unlink("/var/velmorix/kset.site");
    setenv("PLACE", "here", 1);
    const struct {
        const char *text, *value;
    } cases[] = {
        {"$PLACE/bin", "here/bin"},
        {"$DOMAIN$SITE", "corp.test<unknown>"},
        {"'$PLACE' \\$PLACE", "'$PLACE' $PLACE"},
        {"\"$first  \"", "1  "},
        {"a$NOTHING.", "a."},
        {"5$", "5$"},
    };
    for (const auto& c : cases) {
        CProperties2 properties(true);
        properties.loadFromText(std::string("first: 1\nkey: ") + c.text);
        EXPECT_EQ(properties.getProperty("key"), c.value) << c.text;
    }
}

TEST(AuditConfiguration, ListsAndChangesSetsOfKeys) {
    writeFile("/var/velmorix/kset.domain", "corp.test");
    for (const char* setting : {"host", "site", "zonename"})
        unlink((std::string("/var/velmorix/kset.") + setting).c_str());
    CProperties2 properties;
    properties.loadFromText("a.: 0\na.one: 1\nA.two: 2\na.three: 3\nb: \"x y\"");
    Items names;
    for (const auto& property : properties.getPropertyList("a.")) names.push_back(property.name);
    EXPECT_THAT(names, ElementsAre("a.three", "a.one"));

    EXPECT_TRUE(properties.delPropertySet("a."));
    EXPECT_FALSE(properties.delPropertySet("a."));
    EXPECT_EQ(properties.setPropertyInternal("a.one", "z"), -ENOENT);
    EXPECT_EQ(properties.setPropertyInternal("b", "z"), 0);
    EXPECT_EQ(properties.dump(),
              "TYPE: PROPERTIES NAME: b VALUE: x y INTERVALUE: z\n"
              "TYPE: KSET NAME: ZONE VALUE: <unknown> INTERVALUE: <unknown>\n"
              "TYPE: KSET NAME: DOMAIN VALUE: corp.test INTERVALUE: corp.test\n"
              "TYPE: KSET NAME: SITE VALUE: <unknown> INTERVALUE: <unknown>\n"
              "TYPE: KSET NAME: JOINNAME VALUE: <unknown> INTERVALUE: <unknown>\n");
}

TEST(AuditConfiguration, SavesWithoutTouchingTheRest) {
    const char path[] = "/tmp/velmorta.conf";
    writeFile(
        path,
        "# first\n\n\nkept:   as it\\\n  is\nChanged = old\ngone: 1\n  # odd\n! last\nlist: a b",
        0640);
    CProperties2 properties;
    ASSERT_EQ(properties.loadFromFile(path), 0);
    properties.setProperty("changed", "new");
    properties.setProperty("added", "x");
    EXPECT_TRUE(properties.deleteProperty("GONE"));
    EXPECT_FALSE(properties.deleteProperty("gone"));
    ASSERT_EQ(properties.saveProperty(path), 0);
    EXPECT_EQ(
        readFileText(path),
        "# first\n\nkept:   as it\\\n  is\nChanged: new\n  # odd\n! last\nlist: a b\nadded: x\n");
    struct stat status;
    ASSERT_EQ(stat(path, &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0640u);
    EXPECT_EQ(properties.saveProperty("/tmp/none.conf"), -ENOENT);
}

TEST(AuditConfiguration, KeepsValuesThroughSavingAndReloading) {
    const std::vector<std::string> values = {"plain",       "two words",
                                             "two  blanks", " at the ends ",
                                             "tab\there",   "line\nend",
                                             "\"x\"",       "'x'",
                                             "it's",        "a\\b",
                                             "end\\",       "$HOME/bin",
                                             "100$",        "#1",
                                             "a=b:c",       "\\x41",
                                             "\\n",         "",
                                             "\"",          "a \"b  c\" d",
                                             "Zürich",      "\x01\x7F",
                                             "=x",          "file:/etc/x",
                                             "a, b c",      "'$A' \\$B $C$D",
                                             "\\\"x\\\"",   "\\",
                                             "\"a\" \"b\""};
    const char path[] = "/tmp/values.conf";
    writeFile(path, "key1: replaced\n");
    CProperties2 saved;
    ASSERT_EQ(saved.loadFromFile(path), 0);
    for (size_t i = 0; i < values.size(); ++i)
        saved.setProperty("key" + std::to_string(i), values[i]);
    saved.setProperty("a strange:\nname", "x");
    saved.setValueList("list", values);
    saved.setValueList("short", {"a  b"});
    // Twice, since what was read from a file is written in another way than what was set.
    for (const char* round : {"first", "second"}) {
        ASSERT_EQ(saved.saveProperty(path), 0);
        CProperties2 loaded;
        ASSERT_EQ(loaded.loadFromFile(path), 0);
        EXPECT_EQ(loaded.size(), saved.size()) << round;
        for (size_t i = 0; i < values.size(); ++i)
            EXPECT_EQ(loaded.getProperty("key" + std::to_string(i)), values[i]) << round;
        EXPECT_EQ(loaded.getProperty("a strange:\nname"), "x") << round;
        EXPECT_EQ(auditList(loaded, "list"), values) << round;
        EXPECT_THAT(auditList(loaded, "short"), ElementsAre("a  b")) << round;
        writeFile(path, "");
        ASSERT_EQ(loaded.saveProperty(path), 0);
    }
}

TEST(AuditConfiguration, WaitsForWhoeverSaves) {
    const char path[] = "/tmp/locked.conf";
    writeFile(path, "key: 1\n");
    CProperties2 properties;
    ASSERT_EQ(properties.loadFromFile(path), 0);
    const int lock = open("/tmp/locked.conf.lock", O_RDWR | O_CREAT, 0600);
    ASSERT_EQ(flock(lock, LOCK_EX), 0);
    EXPECT_EQ(properties.saveProperty(path), -EINVAL);
    close(lock);
    EXPECT_EQ(properties.saveProperty(path), 0);
}

TEST(ValueText, FindsItemsInLists) {
    for (const char* list : {"a,b", "a b", "a , b", "b", "x\\,y b"})
        EXPECT_TRUE(VFWIsStringInList(list, "b")) << list;
    for (const char* list : {"a,B", "ab", "", "a\\ b"})
        EXPECT_FALSE(VFWIsStringInList(list, "b")) << list;
}

}  // namespace
