// Questions about roles while their cache is replaced.

#include <atomic>
#include <thread>

#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "tests/directory/sample_agent.h"

namespace zorv::sam {
namespace {

using RightsThreads = SampleAgentTest;

TEST_F(RightsThreads, AreAnsweredThroughReloadsAndDeletions) {
    startAgent("web");
    std::atomic<int> answers = 0;
    std::vector<std::jthread> askers;
    for (int i = 0; i < 8; ++i)
        askers.emplace_back([&](std::stop_token stop) {
            const ADObject ann("CN=ann,OU=Staff,DC=corp,DC=test");
            const ADObject eve("CN=eve,OU=Staff,DC=corp,DC=test");
            for (; !stop.stop_requested(); ++answers) {
                EXPECT_EQ(GetSysRights(ann), (SysRights{11, true}));
                EXPECT_FALSE(PamAppOk(eve, "sshd"));
                EXPECT_EQ(GetRolesForUser(LocalUser{"root", "0", "0"}).size(), 1u);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });

    for (int round = 0; round < 12; ++round) {
        for (const int enough = answers + 40; answers < enough;)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (round % 2 == 0)
            EXPECT_NE(loadSamAndReload({.force = true, .reloadFromAD = round % 4 == 0}),
                      LoadResult::failed);
        else
            DeleteCache();
    }
}

}  // namespace
}  // namespace zorv::sam
