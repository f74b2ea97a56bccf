#include <atomic>
#include <thread>

#include "base/agent/agent.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/files.h"
#include "base/foundation/setting.h"
#include "base/locate/discovery.h"
#include "base/users/find.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

class AgentWithTwoControllers : public SampleAgentTest {
protected:
    ~AgentWithTwoControllers() override { stopAgent(); }

    ShiftedClock m_clock;
};

bool isAnswered() {
    return isUsable(dcBinding()->fetch("DC=corp,DC=test", {"cn"}, CacheOps::none));
}

TEST_F(AgentWithTwoControllers, FailsOverAndReturnsToItsOwnSite) {
    startAgent();
    EXPECT_EQ(dcBinding()->getServer(), "dc1.corp.test");
    updateKrb5ConfWithDomains();
    stopController("DC1");
    disconnectBindings();
    ageBindings();
    EXPECT_TRUE(isConnected());
    EXPECT_THAT(dumpInternals(),
                testing::HasSubstr(" $=>dc2.corp.test(CORP.TEST) connected\n"
                                   " CORP.TEST=>dc2.corp.test(CORP.TEST) connected\n"));
    EXPECT_THAT(readFile("/etc/krb5.conf"), testing::HasSubstr("kdc = dc2.corp.test"));
    EXPECT_FALSE(refreshBindings());
    EXPECT_EQ(dcBinding()->getServer(), "dc2.corp.test");

    startController("DC1");
    // The first pass has the dead controller asked again on "bg-MAIN", the second one moves to it.
    m_clock.advance(std::chrono::minutes(2));
    EXPECT_FALSE(refreshBindings());
    awaitBackgroundWork();
    EXPECT_FALSE(refreshBindings());
    EXPECT_EQ(dcBinding()->getServer(), "dc1.corp.test");
    EXPECT_EQ(gcBinding()->getServer(), "dc1.corp.test");
    EXPECT_TRUE(isAnswered());
    EXPECT_EQ(findComputer(nullptr, UseCache::no).getString("_CurrentDC"), "dc1.corp.test");
}

TEST_F(AgentWithTwoControllers, ReconnectsWithinItsSiteOnlyWhenForced) {
    startAgent();
    const time_t first = dcBinding()->getConnectTime();
    const auto hasReconnectedAfter = [&](int minutes) {
        m_clock.advance(std::chrono::minutes(minutes));
        refreshBindings();
        return dcBinding()->getConnectTime() != first;
    };
    EXPECT_FALSE(hasReconnectedAfter(31));
    configure("quorad.binding.refresh.force: true\nquorad.binding.refresh.interval: 40");
    EXPECT_FALSE(hasReconnectedAfter(1));
    EXPECT_TRUE(hasReconnectedAfter(8));
    EXPECT_EQ(dcBinding()->getServer(), "dc1.corp.test");
    EXPECT_TRUE(isAnswered());
}

TEST_F(AgentWithTwoControllers, TakesItsControllerAsGlobalCatalogWithTheShortcut) {
    // The search for a global catalog would find the other one.
    configure("quorad.gc.locator.shortcut: true\ndns.gc.corp.test: dc2.corp.test");
    startAgent();
    EXPECT_TRUE(gcBinding()->isConnected());
    EXPECT_EQ(gcBinding()->getServer(), "dc1.corp.test");
    EXPECT_EQ(loadSettingFileOnly("globalcatalog"), "dc1.corp.test");

    gcBinding()->connect("dc2.corp.test");
    disconnectBindings();
    ageBindings();
    EXPECT_TRUE(gcBinding()->isConnected());
    EXPECT_EQ(gcBinding()->getServer(), "dc1.corp.test");
}

// Counts a right answer. "Could not ask" is allowed while the controllers are down, a wrong answer
// never is.
void lookUp(int number, std::atomic<int>& answers) {
    const std::string names[] = {"ann", "bob", "cy"};
    try {
        const ADObject user = findUserByUnixName(names[number % 3], defaultOps);
        ASSERT_TRUE(isUsable(user)) << names[number % 3];
        EXPECT_EQ(user.getInt("_Uid", 0), 10001 + number % 3);
        const std::string account = VS("user%04d", 1 + number % 2500);
        EXPECT_TRUE(isUsable(findObject(account, "user", UnixOnly::no, defaultOps))) << account;
        ++answers;
    } catch (const ZORVException&) {
    }
}

void keepUp() {
    ageBindings();
    refreshBindings();
    try {
        updateDomainInfoMap();
        flushAllCaches();
    } catch (const ZORVException&) {
        // No controller is up.
    }
}

TEST_F(AgentWithTwoControllers, AnswersEightThreadsWhileEverythingChanges) {
    startAgent();
    std::atomic<int> answers{0}, passes{0};
    const auto rest = [] { std::this_thread::sleep_for(std::chrono::milliseconds(20)); };
    std::vector<std::jthread> threads;
    for (int first = 0; first < 8; ++first)
        threads.emplace_back([&, first](const std::stop_token& stop) {
            for (int number = first; !stop.stop_requested(); number += 8, rest())
                lookUp(number, answers);
        });
    threads.emplace_back([&](const std::stop_token& stop) {
        for (; !stop.stop_requested(); ++passes, rest()) keepUp();
    });
    const auto awaitMore = [&](const std::atomic<int>& counter, int more) {
        const Deadline deadline = Deadline::after(std::chrono::minutes(2));
        for (const int goal = counter + more; counter < goal; rest())
            ASSERT_FALSE(deadline.hasPassed());
    };

    awaitMore(answers, 50);
    stopController("DC1");
    awaitMore(passes, 2);
    awaitMore(answers, 50);
    stopController("DC2");
    awaitMore(passes, 2);
    goOnline();
    awaitMore(passes, 2);
    awaitMore(answers, 50);
    threads.clear();
    EXPECT_TRUE(isAnswered());
}

// The last test, since the host stays in that site.
TEST_F(AgentWithTwoControllers, FollowsItsSubnetIntoAnotherSite) {
    startAgent();
    const std::string sites = "CN=Sites,CN=Configuration,DC=corp,DC=test";
    // Of two subnets that overlap Samba takes either, so the narrower one must be the only one.
    inDirectory("sam.delete('CN=10.77.0.0/24,CN=Subnets," + sites + "')");
    const std::string subnet = "CN=10.77.0.2/32,CN=Subnets," + sites;
    inDirectory("sam.add({'dn': '" + subnet + "', 'objectClass': 'subnet', 'siteObject': " +
                "'CN=Branch," + sites + "'})");
    // While Samba itself is copying the subnet, the command copies nothing, and doesn't wait.
    outputOf("$ON_DC2 sh -c \"until ldbsearch -H /mnt/private/sam.ldb -s base -b '" + subnet +
             "' 2>&1 | grep -q siteObject; do samba-tool drs replicate dc2 dc1 "
             "CN=Configuration,DC=corp,DC=test --local -s /mnt/etc/smb.conf "
             "-U Administrator%$DOMAIN_PASSWORD 2>&1; done\"");
    m_clock.advance(std::chrono::hours(2));
    refresh();
    refreshBindings();
    // The first pass has a controller that was slow to answer asked again on "bg-MAIN", and the
    // second one moves to it.
    m_clock.advance(std::chrono::minutes(2));
    refreshBindings();
    awaitBackgroundWork();
    refreshBindings();
    EXPECT_EQ(joinedDomain()->site, "Branch");
    EXPECT_EQ(dcBinding()->getServer(), "dc2.corp.test");
}

}  // namespace
}  // namespace zorv
