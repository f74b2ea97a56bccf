// Many threads look users and groups up while the cache is emptied under them.
#include <thread>

#include "base/cache/attribute_lists.h"
#include "base/directory/caches.h"
#include "tests/agent_console/account_entries.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

using UsersInThreads = SampleAgentTest;

TEST_F(UsersInThreads, AlwaysGetTheSameAnswers) {
    configure("pam.deny.groups: developers\n");
    startAgent("web");
    const auto answers = [] {
        return passwdEntryByName("ann") + passwdEntry(findUserByUID(33002)) +
               passwdEntryByName("cooper") + groupEntryByName("staff") + groupEntryByName("cooper");
    };
    const std::string expected = answers();
    ASSERT_THAT(expected, testing::HasSubstr("/home/bob:/bin/false"));

    std::vector<std::jthread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([&, number] {
            for (int round = 0; round < 8; ++round) {
                EXPECT_EQ(answers(), expected);
                if (round % 4 != number) continue;
                resetAttributeLists();
                dcCache().flush(ZorvCache::Force::yes);
            }
        });
}

}  // namespace
}  // namespace zorv
