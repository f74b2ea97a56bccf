#include "preflint/xml_report.h"

#include <gmock/gmock.h>

#include "base/foundation/files.h"
#include "preflint/scripts.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {
namespace {

// Every byte, marks that end sections, and characters that no document may hold.
std::string hostileText() {
    std::string text = "]]>]]]>]]]]>> &amp; <!-- \"'\uffff\u0085\U0001f600\xed\xa0\x80\xc3";
    for (int byte = 0; byte < 256; ++byte) text += static_cast<char>(byte);
    return text + "]]>]]";
}

TEST(XmlReport, IsWellFormedWhateverItCarries) {
    const std::string hostile = hostileText();
    PrecheckSettings& run = settings();
    run.hostName = run.osName = run.osVersion = hostile;
    run.hostNames = {hostile, "host1.corp.test"};
    run.localAddresses = {"10.0.0.2"};
    {
        preflint::Test test("R&D", "of " + hostile);
        test.fail({hostile, "a]]>b"});
    }
    writeFile("/tmp/report.xml", xmlReport());
    const auto valueOf = [](const std::string& path) {
        const CapturedRun lint =
            runCaptured("xmllint --xpath 'string(" + path + ")' /tmp/report.xml");
        EXPECT_EQ(lint.status, 0) << lint.output;
        return lint.output;
    };
    EXPECT_EQ(valueOf("//result/@test"), "R&D\n");
    EXPECT_EQ(valueOf("//result/@result"), "3\n");
    EXPECT_EQ(valueOf("//comment[2]"), "a]]>b\n");
    EXPECT_EQ(valueOf("//hostname[2]/@host"), "host1.corp.test\n");
    EXPECT_EQ(valueOf("//address/@ip"), "10.0.0.2\n");
}

}  // namespace
}  // namespace preflint
