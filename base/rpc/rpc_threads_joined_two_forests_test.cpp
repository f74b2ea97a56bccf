#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/foundation/properties.h"
#include "base/rpc/netlogon_service.h"
#include "base/rpc/test_logon.h"
#include "base/smb/nt_status.h"
#include "base/smb/test_smb_server.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

uint32_t logOn(Deadline deadline = Deadline::never()) {
    const ClientLogon ann = clientLogon("ann");
    const LogonResult result = NetLogonSamLogon(ann.logon, deadline);
    EXPECT_TRUE(result.status != 0 || result.userSessionKey == ann.sessionKey);
    return result.status;
}

// The file server of the controller with which the channel is kept says nothing for this scope.
class Silence final {
public:
    Silence() { outputOf(m_signal + "STOP"); }
    ~Silence() { outputOf(m_signal + "CONT"); }

    const std::string controller = GetNetLogonChannelInfo().value().dcDnsName;

private:
    const std::string m_signal =
        getenv(("ON_" + upper(controller.substr(0, 3))).c_str()) + std::string(" pkill -x smbd -");
};

class RpcWithSeveralControllers : public testing::Test {
protected:
    static void SetUpTestSuite() {
        actAsJoinedHost();
        // No call shall end because its own time-out has come first.
        Props().setProperty("ldap.recv.timeout", "120");
        for (const char* host : {"10.77.0.1", "10.77.2.1"}) awaitSmbServer(host);
        awaitSmbServer("10.77.4.1", "OTHER");
    }
};

TEST_F(RpcWithSeveralControllers, ThreadsShareTheChannel) {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([] {
            for (int call = 0; call < 10; ++call) {
                EXPECT_EQ(logOn(), 0u);
                if (call == 5) ReleaseNetLogonConnection();
            }
        });
}

TEST_F(RpcWithSeveralControllers, ASilentControllerHoldsUpNoCallToAnother) {
    ASSERT_EQ(logOn(), 0u);
    {
        const Silence silence;
        EXPECT_EQ(logOn(Deadline::after(500ms)), ntstatus::UNEXPECTED_NETWORK_ERROR);
    }
    ASSERT_EQ(logOn(), 0u);

    std::atomic<int> answered = 0;
    const auto call = [&] {
        EXPECT_EQ(logOn(), 0u);
        ++answered;
        answered.notify_all();
    };
    std::jthread first, second;
    const Silence silence;
    first = std::jthread(call);
    second = std::jthread(call);
    answered.wait(0);
    EXPECT_NE(GetNetLogonChannelInfo().value().dcDnsName, silence.controller);
    EXPECT_EQ(logOn(), 0u);
    EXPECT_EQ(answered, 1);
}

TEST_F(RpcWithSeveralControllers, ChangesAPasswordInTheUsersOwnDomain) {
    const std::string tool = getenv("ON_DC3") + std::string(" samba-tool ");
    const std::string database = " -s /mnt/etc/smb.conf -H /mnt/private/sam.ldb 2>&1";
    outputOf(tool + "domain passwordsettings set --min-pwd-age=0" + database);
    outputOf(tool + "user create ann Other.pass1" + database);
    EXPECT_EQ(
        SamChangePasswordUser(passwordChange("ann", "Other.pass1", "Other.pass2"), "other.test"),
        0u);
}

}  // namespace
}  // namespace zorv
