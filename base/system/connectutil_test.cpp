#include "base/system/connectutil.h"

#include <gtest/gtest.h>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"
#include "base/system/test_peer.h"

using namespace std::chrono_literals;

namespace zorv {

constexpr auto LIMIT = 100ms;

TEST(PortChecks, JudgeEachPortByItself) {
    const TestPeer open(SOCK_STREAM), alsoOpen(SOCK_STREAM);
    TestPeer refused(SOCK_STREAM);
    refused.hangUp();
    const SilentPort silent;
    const int mute = silent.peer().port();

    const auto took = timeOf([&] {
        EXPECT_EQ(CheckGoodPort("127.0.0.1", {refused.port(), alsoOpen.port(), mute, open.port()},
                                Deadline::after(LIMIT)),
                  (std::vector{alsoOpen.port(), open.port()}));
    });
    EXPECT_GE(took, LIMIT);
    EXPECT_LT(took, LIMIT + 3s);
    EXPECT_TRUE(CheckGoodPort("127.0.0.1", {}, Deadline::never()).empty());

    const struct {
        std::vector<int> ports;
        int result;
    } cases[] = {
        {{}, 0},
        {{refused.port()}, ECONNREFUSED},
        {{refused.port(), open.port()}, 0},
        {{mute, open.port()}, 0},
        {{refused.port(), mute}, ETIMEDOUT},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CheckIPAliveWithTimeout("127.0.0.1", c.ports, Deadline::after(LIMIT)), c.result)
            << testing::PrintToString(c.ports);
}

TEST(PortChecks, EndAtTheFirstAnswer) {
    const TestPeer open(SOCK_STREAM);
    const SilentPort silent;
    EXPECT_EQ(CheckIPAliveWithTimeout("127.0.0.1", {silent.peer().port(), open.port()},
                                      Deadline::never()),
              0);
}

TEST(PortChecks, TellRefusalFromSilence) {
    const TestPeer open(SOCK_STREAM);
    TestPeer refused(SOCK_STREAM);
    refused.hangUp();
    const SilentPort silent;
    Props().setProperty(PN::QUORAD_TCP_CONNECT_TIMEOUT, "1");
    EXPECT_EQ(checkTcpConnect(open.socketAddress()), 0);
    EXPECT_EQ(checkTcpConnect(refused.socketAddress()), 1);
    EXPECT_EQ(checkTcpConnect(silent.peer().socketAddress()), -1);
}

}  // namespace zorv
