/*
 * Checks the text and binary forms of the rights records against literal records. Most tests read
 * a record, compare the struct field by field, and write it again to pin the exact order and
 * spelling of the output. Others feed cut or malformed input and expect BadDataException. The last
 * test changes the global properties, on which the audit rights of binary roles depend.
 */
#include "base/rights/app_data.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/rights/time_box.h"

namespace zorv::sam {
namespace {

const std::string ALL_HOURS(42, 'F');
// 0x27 is 39, the header's size in bytes: one for the size, 21 for the time box, and 17 zero bytes
// for start, end and the reserved byte.
const std::string HEADER = "27" + ALL_HOURS + std::string(34, '0');

// Pins that keys are case-sensitive, that the last duplicate wins, that empty entries are skipped,
// and that "@" is a mark only at the start of an entry. The count 7 is the length of "app=x|y".
TEST(AppDataText, SplitsEntries) {
    const struct {
        std::string_view data, application;
    } cases[] = {
        {"", ""},
        {"a=1|app=x|y", "x"},
        {"app=a=b|", "a=b"},
        {"App=x", ""},
        {"app=1|app=2", "2"},
        {"@7 app=x|y", "x|y"},
        {"a=1|@7 app=x|y|b=2", "x|y"},
        {"||app=@", "@"},
    };
    for (const auto& c : cases) EXPECT_EQ(readPamRight(c.data), c.application) << c.data;
    EXPECT_EQ(writePamRight("x|y"), "@7 app=x|y");
}

// The counts fail for different reasons: no blank, no number, a sign, trailing letters, a value
// too large for size_t, one past the end of the text, or one that stops in the middle of an entry,
// as "@3 app=x" does at "=".
TEST(AppDataText, RefusesMalformedCounts) {
    for (const char* data : {"@", "a=1|@0", "@-5 x", "@ app=x", "@9 app=x", "@3 app=x", "@1x a",
                             "@99999999999999999999 a"})
        EXPECT_THROW(readPamRight(data), BadDataException) << data;
}

TEST(AppDataText, ReadsRoles) {
    const RoleRecord plain = readRole("");
    EXPECT_EQ(plain, RoleRecord{.timeBox = std::string(allHours())});
    // Leading blanks and trailing letters around a number are tolerated.
    EXPECT_EQ(readRole("sysrights= 12abc").sysRights, 12u);
    EXPECT_FALSE(readRole("visible=FALSE").visible);
    EXPECT_TRUE(readRole("visible=no").visible);
    EXPECT_TRUE(readRole("allowlocaluser=TRUE").allowLocalUser);
    // 40 digits are 20 bytes, one short of a time box.
    EXPECT_THROW(readRole("timebox=" + std::string(40, 'F')), BadDataException);

    // The entries stand in the writer's order, as the round trip compares the whole text.
    const std::string text = "timebox=00" + std::string(40, 'A') +
                             "|customAttr=c|sysrights=75|allowlocaluser=true|visible=false";
    EXPECT_EQ(writeRole(readRole(text)), text);
    EXPECT_EQ(writeRole({}), "allowlocaluser=false|visible=true");
    EXPECT_THROW(writeRole({.timeBox = "short"}), BadDataException);
}

TEST(AppDataText, ReadsCommands) {
    const std::string text =
        "@12 cmd=ls|wc -l|form=1|xrdorunas=root|xrdorunasgroup=adm|xrshrunas=$|pri=5|keep=K|del=D|"
        "path=/bin|add=A=1|flags=9|umask=63|serole=r|setype=t|digest=sha256:00";
    // The values are positional, so reordering the members of CommandRecord breaks this line or
    // silently changes its meaning.
    const CommandRecord command{"ls|wc -l", 1,     "root:adm", 5,   63,  9,   "K",
                                "D",        "A=1", "/bin",     "$", "r", "t", "sha256:00"};
    EXPECT_EQ(readCommandRight(text), command);
    EXPECT_EQ(writeCommandRight(command), text);
    // Three parts can't be split into user and group, so the text stays whole.
    EXPECT_EQ(writeCommandRight({.runAs = "a:b:c"}), "xrdorunas=a:b:c");
}

TEST(AppDataText, ReadsAssignmentsComputerRolesAndTimes) {
    // This file time is the Unix epoch, so the start becomes 0, the same as no start. The next
    // record begins 10,000,000 ticks, or one second, later.
    EXPECT_EQ(readAssignment("start=116444736000000000"), AssignmentRecord{.principalType = "g"});
    const std::string text = "ptype=u|customAttr=c|start=116444736010000000|end=157469184000000000";
    EXPECT_EQ(readAssignment(text), (AssignmentRecord{1, 4102444800, "u", "c"}));
    EXPECT_EQ(writeAssignment(readAssignment(text)), text);
    EXPECT_EQ(readAssignment("ptype=U").principalType, "u");

    EXPECT_EQ(writeComputerRole(readComputerRole("customAttr=c|group=web@corp.test")),
              "group=web@corp.test|customAttr=c");
    EXPECT_EQ(readStoreTimes("righttime=3|asgtime=-1"), (StoreTimes{-1, 0, 3}));
    EXPECT_EQ(writeStoreTimes({1, 0, 3}), "asgtime=1|roletime=0|righttime=3");
}

TEST(AppDataBinary, FindsTheBodyBehindTheHeader) {
    EXPECT_EQ(writePamRightBinary("su"), HEADER + "00027375");
    // A header of two bytes shows that the reader goes by the stored size and not by 39.
    EXPECT_EQ(readPamRightBinary("02ff00027375"), "su");
    EXPECT_EQ(writeStoreFlag(true), HEADER + "01");
    EXPECT_TRUE(readStoreFlag(HEADER + "02"));
    EXPECT_FALSE(readStoreFlag(HEADER + "00"));
    // In turn: no header, no body, and a body with half a byte too many.
    for (const std::string& data : {std::string(), HEADER, HEADER + "010"})
        EXPECT_THROW(readStoreFlag(data), BadDataException) << data;
    EXPECT_THROW(writePamRightBinary(std::string(65536, 'x')), BadDataException);
}

TEST(AppDataBinary, ReadsCommandsWithAndWithoutTheirTail) {
    const std::string old = HEADER +
                            "00026C73"
                            "01"
                            "000172"
                            "010001"
                            "0102"
                            "01"
                            "0000003F"
                            "00"
                            "00014B"
                            "000144"
                            "00012F";
    // The flag bytes 01, 00, 01 and the later 01 add up to 1 + 4 + 8 = 0x0d, and 0102 is priority
    // 258.
    CommandRecord command{.command = "ls",
                          .form = 1,
                          .runAs = "r",
                          .priority = 258,
                          .umask = 63,
                          .flags = 0x0d,
                          .keepEnv = "K",
                          .deleteEnv = "D",
                          .path = "/"};
    EXPECT_EQ(readCommandRightBinary(old), command);
    // No shorter prefix may pass as an older record, since the only permitted early end is right
    // after the path.
    for (size_t size = 0; size < old.size(); ++size)
        EXPECT_THROW(readCommandRightBinary(old.substr(0, size)), BadDataException) << size;

    command.addEnv = "A";
    EXPECT_EQ(writeCommandRightBinary(command), old + "01000141");
    // The tail's flag byte sets 0x10 on reading, though the written command lacked it.
    command.flags |= 0x10;
    EXPECT_EQ(readCommandRightBinary(old + "01000141"), command);
}

TEST(AppDataBinary, ReadsAssignments) {
    const std::string data = "27" + ALL_HOURS + "0000000000000100" + "00000000F4865700";
    // 0xF4865700 is 4102444800, which needs all 32 bits. The record ends before the reserved byte,
    // which the reader doesn't need.
    EXPECT_EQ(readAssignmentBinary(data), (AssignmentRecord{256, 4102444800}));
    EXPECT_EQ(writeAssignmentBinary({256, 4102444800}), data + "00");
    EXPECT_THROW(readAssignmentBinary(data.substr(0, data.size() - 2)), BadDataException);
}

TEST(AppDataBinary, TakesTheAuditRightsOfRolesFromTheConfiguration) {
    EXPECT_EQ(writeRoleBinary({}), HEADER);
    const struct {
        const char* level;
        uint32_t rights;
    } cases[] = {{"0", 0x10}, {"1", 0}, {"2", 0x20}, {"", 0}};
    // The empty level comes last, so the property is left empty for later tests.
    for (const auto& c : cases) {
        Props().setProperty("quorad.classiczone.auditlevel", c.level);
        EXPECT_EQ(readRoleBinary("00" + ALL_HOURS),
                  (RoleRecord{std::string(allHours()), c.rights}));
    }
}

}  // namespace
}  // namespace zorv::sam
