/*
 * Runs the directory bindings against two live controllers and checks what a caller sees when a
 * connection, a ticket, a clock or a controller fails. Many checks read an entry past the caches
 * and look at which controller answered. The tests move the fixture's clock instead of waiting,
 * and stop, silence or block controllers themselves. Where the loss of a connection is tested, the
 * connection has to be made before the failure is caused.
 */
#include "base/directory/healing_binding.h"

#include <filesystem>
#include <thread>

#include "base/binding/test_live_controller.h"
#include "base/binding/test_relay.h"
#include "base/directory/domain_level.h"
#include "base/directory/slots.h"
#include "base/directory/test_directory_agent.h"
#include "base/directory/thread_work.h"
#include "base/foundation/test_log.h"
#include "base/host/health.h"
#include "base/locate/dc_info.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

const std::string DC1 = "dc1.corp.test", DC2 = "dc2.corp.test";

class Healing : public DirectoryTest {
protected:
    // The controller that answers.
    static std::string ask() { return fetch(ANN, CacheOps::none).getString("_server"); }
};

TEST_F(Healing, ReconnectsWithoutBlamingAControllerThatClosedTheConnection) {
    {
        // The relay ends with this block, and with it the connection that passes through it, so
        // the second `ask` starts on a connection that is already lost.
        const Relay relay("10.77.0.1");
        EXPECT_EQ(ask(), DC1);
    }
    EXPECT_EQ(ask(), DC1);
    // A lost connection alone must not mark a controller as down; that takes a new connection that
    // fails.
    EXPECT_TRUE(getDCInfo(DC1, Sniff::never)->up);
    EXPECT_FALSE(DomainLevelIsPreW2K8(""));
    EXPECT_GE(getDomainLevel("corp.test"), 3);
}

TEST_F(Healing, ClosesAnIdleConnectionAndLogsOnAgainWhenItsTicketsAreGone) {
    ask();
    // The first `age` finds 4 idle minutes and the second 4 + 2 = 6, so the limit lies between
    // them. If `age` itself counted as use, the second call would find only 2 minutes and close
    // nothing.
    m_clock.advance(4min);
    dcBinding()->age();
    EXPECT_TRUE(dcBinding()->isConnected());
    m_clock.advance(2min);
    dcBinding()->age();
    EXPECT_FALSE(dcBinding()->isConnected());
    std::filesystem::remove("/etc/krb5.ccache");
    EXPECT_EQ(ask(), DC1);
}

TEST_F(Healing, StaysDisconnectedUntilToldToReconnect) {
    ask();
    dcBinding()->unexpectedDisconnect("Network Change");
    // Read after the disconnect, so that only the refused `ask` below can raise the count.
    const int before = threadWork().disconnectCount;
    EXPECT_TRUE(couldNotAsk(ask));
    EXPECT_GT(threadWork().disconnectCount, before);
    EXPECT_FALSE(isConnected());

    // The start-up stage can read the directory when it runs.
    std::string server;
    postStartSlot().fill([&] { server = ask(); });
    dcBinding()->tryReconnect();
    // The callback refers to the local `server`, so it has to be taken out before the test ends.
    postStartSlot().fill({});
    EXPECT_EQ(server, DC1);
    EXPECT_TRUE(isConnected());
}

TEST_F(Healing, StartsAPasswordChangeWhenTheKeytabHasNoKeys) {
    const BindingPtr binding = dcBinding();
    updateJoinedDomain([](JoinedDomain& facts) { facts.principal = "dc1$@CORP.TEST"; });
    int changes = 0;
    // Counts its calls and reports success, which makes `getInitCreds` return instead of throwing.
    changeMachinePasswordSlot().fill([&] { return ++changes > 0; });
    EXPECT_THROW(getInitCreds({}), KerberosException);
    EXPECT_FALSE(IsSubSystemHealthy(HEALTH_HOST_AUTH));
    EXPECT_TRUE(binding->isAvailable());
    getInitCreds({.allowPasswordReset = true});
    changeMachinePasswordSlot().fill({});
    EXPECT_EQ(changes, 1);
    EXPECT_FALSE(binding->isAvailable());

    updateJoinedDomain([](JoinedDomain& facts) { facts.principal = "host1$@CORP.TEST"; });
    // The password change recorded a ticket but no times for it, so the TGT still counts as stale.
    // That is why `checkStale` gets a real ticket below, which also clears the request to
    // reacquire.
    EXPECT_TRUE(isTGTStale());
    EXPECT_TRUE(setReacquireTGT());
    getInitCreds({.checkStale = true});
    EXPECT_FALSE(isTGTStale());
    EXPECT_FALSE(isReacquireTGTWanted());
    EXPECT_TRUE(IsSubSystemHealthy(HEALTH_HOST_AUTH));
}

TEST_F(Healing, ReplacesItsTgtWhenTheClockWasSetBack) {
    getInitCreds({});
    EXPECT_FALSE(isTGTStale());
    // Two hours back puts the present before the time of acquiring, although half of the ticket's
    // life is far from over.
    m_clock.setWall(wallSeconds() - 7200);
    EXPECT_TRUE(isTGTStale());
    getInitCreds({.checkStale = true});
    EXPECT_FALSE(isTGTStale());
}

TEST_F(Healing, AnswersAllThreadsWhileItsConnectionIsReplaced) {
    const BindingPtr binding = dcBinding();
    binding->connect();
    // The destructor of each jthread requests a stop and joins, so the readers run through all
    // four replacements.
    std::vector<std::jthread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([i](std::stop_token stop) {
            while (!stop.stop_requested())
                EXPECT_EQ(dnOf(fetch(ANN, i % 2 ? CacheOps::none : defaultOps)), ANN);
        });
    for (const std::string& server : {DC2, DC1, DC2, DC1}) {
        const auto next = std::make_shared<ADBinding>(ADTarget{"CORP.TEST", false, server},
                                                      getMachineCCacheName());
        // Connected before it is handed over, so the readers can go on with the old connection
        // meanwhile.
        next->connect();
        binding->setBinding(next);
        EXPECT_EQ(ask(), server);
        // Makes the readers connect again by themselves, so the next `setBinding` may meet a
        // connection that one of them has just made.
        binding->disconnect();
    }
}

TEST_F(Healing, FailsOverAfterTheDelayAndReadsCopiesAnewFromTheOtherController) {
    configure("quorad.binding.dc.failover.delay", "60");
    // The 11 minutes that pass below exceed this domain's 10 but not the general 60, so the move
    // to DC2 depends on this more specific key.
    configure("quorad.binding.dc.failover.delay.CORP.TEST", "10");
    dcBinding()->connect(DC1);
    EXPECT_EQ(fetch(ANN).getString("_server"), DC1);
    gcBinding()->connect();
    const LiveController dc1("DC1");
    dc1.stop();
    EXPECT_TRUE(couldNotAsk(ask));
    dcBinding()->tryReconnect(DC1);
    EXPECT_FALSE(dcBinding()->isAvailable());

    m_clock.advance(11min);
    dcBinding()->tryReconnect(DC1);
    EXPECT_EQ(fetch(ANN).getString("_server"), DC2);
    // The delay has passed since this binding last worked, but not since it failed.
    EXPECT_TRUE(couldNotAsk([] { gcBinding()->fetch(ANN, {"cn"}, CacheOps::none); }));
    dc1.start();
}

// After a power cut, controllers come back one by one, and perhaps with a wrong clock.
TEST_F(Healing, WarnsOfAClockAndGoesOnWithTheNextControllerThatIsBack) {
    configure("dc.fast.sweep.pattern", "2");
    ask();
    // Controllers that answered within the last minute would count as hanging.
    m_clock.advance(2min);
    const LiveController dc1("DC1"), dc2("DC2");
    for (const LiveController& dc : {dc1, dc2}) dc.stop();
    dc1.start("-10m");
    const CapturedLog log("WARN");
    for (int i = 0; i < 2; ++i) EXPECT_THROW(ask(), KerberosException);
    const std::string text = log.text(), warning = "clock skew too great";
    EXPECT_NE(text.find(warning), text.npos);
    // The first and the last occurrence are the same, so two failed attempts gave one warning.
    EXPECT_EQ(text.find(warning), text.rfind(warning)) << text;
    dc2.start();
    EXPECT_EQ(ask(), DC2);
    dc1.stop();
    dc1.start();
}

TEST_F(Healing, TriesASilentControllerOnlyUntilItIsInDisconnectedMode) {
    // Samba counts whole seconds, so a limit of one second can end a search at once.
    configure("quorad.ldap.timeout", "2");
    configure("quorad.ldap.socket.timeout", "2");
    // The delay keeps the binding from moving to DC1, so the silence of DC2 ends in disconnected
    // mode.
    configure("quorad.binding.dc.failover.delay", "10");
    dcBinding()->connect(DC2);
    fetch(ANN);
    const LiveController dc2("DC2");
    dc2.silence();
    age();
    EXPECT_EQ(dnOf(fetch(ANN)), ANN);
    EXPECT_FALSE(dcBinding()->isAvailable());
    dc2.wake();
    EXPECT_TRUE(couldNotAsk(ask));
}

// The other controller may lack a change that this one has already shown.
TEST_F(Healing, ReadsPagesFromTheSameControllerEvenWhenThatTakesNoOtherConnection) {
    dcBinding()->connect(DC1);
    // The rule matches only packets with SYN and without ACK, which open a connection. The
    // existing connection to DC1 goes on working, while a new one is refused.
    outputOf(
        "nft 'table ip full { chain out { type filter hook output priority 0; ip daddr 10.77.0.1 "
        "tcp dport 389 tcp flags & (syn | ack) == syn reject with tcp reset; }; }'");
    const PagedObjectList found = dcBinding()->pagedSearch(
        10, {.filter = "(sAMAccountName=ann)", .attributes = userAttributes()}, CacheOps::none);
    // Has to come before the ASSERT, which leaves the test when it fails and would leave the rule
    // in force.
    outputOf("nft delete table ip full");
    ASSERT_EQ(found->objects.size(), 1u);
    EXPECT_EQ(found->objects.front().getString("_server"), DC1);
}

// Unlike the tests above that set a delay, the same `ask` that finds DC2 gone gets its answer from
// DC1, with no call of `tryReconnect`.
TEST_F(Healing, FailsOverWithinAnOperationWithoutADelay) {
    dcBinding()->connect(DC2);
    LiveController("DC2").stop();
    EXPECT_EQ(ask(), DC1);
}

}  // namespace
}  // namespace zorv
