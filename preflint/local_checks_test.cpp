/*
 * Writes variants of one line into /etc/hosts and compares what `checkHostsFile` prints to stderr
 * with the expected text. The real file is overwritten and not restored, so the test belongs on a
 * host whose /etc/hosts is expendable.
 */
#include "preflint/local_checks.h"

#include <gmock/gmock.h>

#include "base/foundation/files.h"

namespace preflint {
namespace {

TEST(LocalChecks, FindFaultsInTheHostsFile) {
    const struct {
        std::string line, told;
    } cases[] = {
        {"10.0.0.1 host1.corp.test host1", ": Syntax OK"},
        {" \t", ": Syntax OK"},
        {"  # 10.0.0.1", ": Syntax OK"},
        {"10.0.0.1", ", line 2: Name after IP address expected"},
        {"10.0.0.1 \t ", ", line 2: Name expected"},
        {"10.0.0.1 host1 host2", ", line 2: Canonical name missing"},
        {"10.0.0.1\thost1 host1.corp.test",
         ", line 2: Canonical name in wrong position (should be first)"},
    };
    for (const auto& c : cases) {
        zorv::writeFile("/etc/hosts", "#\n" + c.line + "\n");
        testing::internal::CaptureStderr();
        checkHostsFile();
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "/etc/hosts" + c.told + "\n") << c.line;
    }
}

}  // namespace
}  // namespace preflint
