#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/binding/test_live_controller.h"
#include "base/dns/test_clock.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/host/health.h"
#include "base/locate/discovery.h"
#include "base/locate/network_state.h"
#include "base/rpc/netlogon_service.h"
#include "base/rpc/test_logon.h"
#include "base/rpc/test_refusal.h"
#include "base/smb/nt_status.h"
#include "base/smb/test_smb_server.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

const std::string DC1 = "dc1.corp.test", DC2 = "dc2.corp.test";

uint32_t logOn(Deadline deadline = Deadline::never()) {
    const ClientLogon ann = clientLogon("ann");
    const LogonResult result = NetLogonSamLogon(ann.logon, deadline);
    EXPECT_TRUE(result.status != 0 || result.userSessionKey == ann.sessionKey);
    return result.status;
}

std::string channelsController() { return GetNetLogonChannelInfo().value().dcDnsName; }

// Ends the cached channel. The next one will be with dc1, the only controller of this host's site.
void beginInOwnSite() {
    ReleaseNetLogonConnection();
    ASSERT_EQ(getDCForDomain("corp.test", ServiceType::smb,
                             GETDC_FLAGS_DONT_READ_CACHE | GETDC_FLAGS_IGNORE_KSET),
              DC1);
}

// The file server of the controller with which the channel is kept says nothing for this scope.
class Silence final {
public:
    Silence() { outputOf(m_signal + "STOP"); }
    ~Silence() { outputOf(m_signal + "CONT"); }

    const std::string controller = channelsController();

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
        EXPECT_NO_THROW(EXPECT_EQ(logOn(Deadline::after(40s)), 0u));
        ++answered;
        answered.notify_all();
    };
    std::vector<std::jthread> threads;
    const Silence silence;
    for (int thread = 0; thread < 5; ++thread) threads.emplace_back(call);
    // One call waits for the silent controller.
    for (int count = 0; count < 4; count = answered) answered.wait(count);
    EXPECT_NE(channelsController(), silence.controller);
    EXPECT_EQ(logOn(), 0u);
}

TEST_F(RpcWithSeveralControllers, LeavesAControllerThatRefusesUntilItServesAgain) {
    ShiftedClock clock;
    const auto queue = getTimeQueue("bg-MAIN", true);
    constexpr uint32_t NETLOGON_NOT_STARTED = 0xC0000192;
    const struct {
        const char* name;
        Relay::Rewrite rewrite;
    } refusals[] = {{"the service is not started", refuseSessions(NETLOGON_NOT_STARTED)},
                    {"the ticket can't be decrypted", refuseTickets(DC1)}};
    for (const auto& refusal : refusals) {
        SCOPED_TRACE(refusal.name);
        beginInOwnSite();
        const auto runQueue = [&] {
            clock.advance(10min);
            queue->runQueue(Deadline::after(100ms));
        };
        {
            Relay relay("10.77.0.1", 445);
            relay.rewriteMessages(refusal.rewrite);
            EXPECT_EQ(logOn(), 0u);
            EXPECT_EQ(channelsController(), DC2);
            runQueue();
            EXPECT_EQ(channelsController(), DC2);
            EXPECT_TRUE(IsSubSystemHealthy(HEALTH_SMB));
        }
        runQueue();
        EXPECT_EQ(channelsController(), DC1);
        EXPECT_EQ(logOn(), 0u);
        EXPECT_TRUE(queue->isEmpty());
    }
}

TEST_F(RpcWithSeveralControllers, OurControllersAreNotBlamedForAnotherForest) {
    const auto logOnElsewhere = [] {
        const ClientLogon administrator =
            clientLogon("Administrator", getenv("DOMAIN_PASSWORD"), "OTHER");
        return NetLogonSamLogon(administrator.logon).status;
    };
    const auto blames = [] {
        return networkState().getDCStat(DC1).failures + networkState().getDCStat(DC2).failures;
    };
    // Samba reaches another forest only if that was up when Samba started.
    const LiveController dc2("DC2");
    dc2.stop();
    dc2.start();
    awaitSmbServer("10.77.2.1");
    ReleaseNetLogonConnection();
    ASSERT_EQ(logOn(), 0u);
    ASSERT_EQ(channelsController(), DC1);
    const unsigned before = blames();

    const std::string block =
        " nft 'add table ip trouble; add chain ip trouble out "
        "{ type filter hook output priority 0; }; add rule ip trouble out ip daddr 10.77.4.1 "
        "reject'";
    outputOf(getenv("ON_DC1") + block);
    EXPECT_EQ(logOnElsewhere(), 0u);
    outputOf(getenv("ON_DC2") + block);
    EXPECT_EQ(logOnElsewhere(), ntstatus::NO_LOGON_SERVERS);
    EXPECT_EQ(channelsController(), DC1);
    EXPECT_EQ(blames(), before);
    for (const char* on : {"ON_DC1", "ON_DC2"})
        outputOf(getenv(on) + std::string(" nft delete table ip trouble"));
}

// dc1 alone takes ann for disabled, and by the configuration that is no verdict.
TEST_F(RpcWithSeveralControllers, AsksAnotherControllerWhenOneRefusesTheCall) {
    Props().setValueList("quorad.netlogon.benign.errors", {"0xC0000234"});
    beginInOwnSite();
    ASSERT_EQ(logOn(), 0u);
    ASSERT_EQ(channelsController(), DC1);
    const std::string onDc2 = getenv("ON_DC2") + std::string(" nft ");
    outputOf(onDc2 +
             "'table ip replication { chain out { type filter hook output priority 0; "
             "ip daddr 10.77.0.1 drop; }; }'");
    const auto setState = [](const std::string& verb) {
        outputOf(getenv("ON_DC1") + (" samba-tool user " + verb) +
                 " ann -s /mnt/etc/smb.conf -H /mnt/private/sam.ldb");
    };
    setState("disable");
    EXPECT_EQ(logOn(), 0u);
    EXPECT_EQ(channelsController(), DC2);
    setState("enable");
    outputOf(onDc2 + "delete table ip replication");
    Props().deleteProperty("quorad.netlogon.benign.errors");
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
