#include "preflint/test.h"

#include <gmock/gmock.h>

#include "preflint/settings.h"

namespace preflint {
namespace {

TEST(Tests, CountByTheirWorstFinding) {
    const struct {
        std::string_view findings;
        TestState state;
        int warnings, fatals;
    } cases[] = {
        {"", TestState::Pass, 0, 0},      {"n", TestState::Note, 0, 0},
        {"ww", TestState::Warning, 1, 0}, {"nw", TestState::Warning, 1, 0},
        {"fw", TestState::Failed, 0, 1},  {"wff", TestState::Failed, 0, 1},
    };
    for (const auto& c : cases) {
        settings().warningCount = settings().fatalCount = 0;
        preflint::Test test("ID", "description");
        for (const char finding : c.findings) {
            if (finding == 'n') test.note();
            if (finding == 'w') test.warn();
            if (finding == 'f') test.fail();
        }
        EXPECT_EQ(test.state(), c.state) << c.findings;
        EXPECT_EQ(settings().warningCount, c.warnings) << c.findings;
        EXPECT_EQ(settings().fatalCount, c.fatals) << c.findings;
    }
}

TEST(Tests, ReportInColumns) {
    const auto printed = [] {
        testing::internal::CaptureStdout();
        { preflint::Test("SHORT", "No comment"); }
        {
            preflint::Test test("LONGER-ID", std::string(61, 'x'));
            test.warn({"100 %s", "bell \a, escape \033[2J, bad \xff, good \u00e9"});
            test.comment("%s", std::string(600, 'y').c_str());
        }
        return testing::internal::GetCapturedStdout();
    };
    const std::string expected =
        "SHORT    : No comment                                                  : Pass\n"
        "LONGER-ID : " +
        std::string(61, 'x') +
        ": Warning\n"
        "         : 100 %s\n"
        "         : bell \\07, escape \\1b[2J, bad \\ff, good \u00e9\n"
        "         : " +
        std::string(600, 'y') + "\n\n";
    EXPECT_EQ(printed(), expected);

    settings().deferReport = true;
    EXPECT_EQ(printed(), "");
    settings().deferReport = false;
    testing::internal::CaptureStdout();
    for (size_t i = recordedTests().size() - 2; i < recordedTests().size(); ++i)
        printWithHeader(recordedTests()[i]);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), expected);
}

}  // namespace
}  // namespace preflint
