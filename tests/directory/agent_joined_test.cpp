#include "base/agent/agent.h"
#include "base/users/find.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

using Agent = SampleAgentTest;

TEST_F(Agent, AnswersFromItsCacheUntilAControllerIsUp) {
    startAgent();
    ASSERT_TRUE(isStarted());
    EXPECT_EQ(findUserByUnixName("ann", defaultOps).getString("_Uid"), "10001");
    goOffline();
    restartAgent();
    EXPECT_FALSE(isStarted());
    EXPECT_EQ(findUserByUnixName("ann", defaultOps).getString("_Uid"), "10001");
    goOnline();
    EXPECT_TRUE(isStarted());
}

}  // namespace
}  // namespace zorv
