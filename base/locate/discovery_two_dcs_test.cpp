// dc1 is in the default site, dc2 in the site Branch with the network 10.77.2.0/24.

#include <gmock/gmock.h>

#include "base/dns/test_clock.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/locate/discovery.h"
#include "base/locate/network_state.h"
#include "base/locate/sites.h"

namespace zorv {
namespace {

using std::chrono::seconds;
using testing::UnorderedElementsAre;

constexpr char DC1[] = "dc1.corp.test";
constexpr char DC2[] = "dc2.corp.test";
constexpr char DEFAULT_SITE[] = "Default-First-Site-Name";

void moveTo(const std::string& address) {
    outputOf("ip address flush dev cable && ip address add " + address + "/16 dev cable");
}

void onDC2(const std::string& command) { outputOf(getenv("ON_DC2") + (" " + command)); }

// The first of the controllers that a search gives which doesn't know who served last.
std::string nearest() {
    return getDCForDomain("corp.test", ServiceType::ldap, GETDC_FLAGS_IGNORE_KSET);
}

class DiscoveryInDomain : public testing::Test {
protected:
    static constexpr char PATIENT[] = "dc.fast.sweep.pattern: 2\ndc.deep.sweep.pattern: 5\n";

    static void SetUpTestSuite() {
        saveSetting("domain", "corp.test", SettingAccess::open);
        // A busy machine's controllers are slow, not dead.
        Props().loadText(PATIENT);
    }
    ~DiscoveryInDomain() override { networkState().flush(); }
};

TEST_F(DiscoveryInDomain, NamesTheControllersAsTheyAre) {
    for (const Service& service : SERVICES) {
        std::vector<std::string> names;
        for (const ServerEntry& server :
             getDCsForDomain("corp.test", service.type,
                             GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE | GETDC_FLAGS_DEEP_SWEEP))
            names.push_back(hostPortString(server));
        const std::string port = ":" + std::to_string(service.port);
        EXPECT_THAT(names, UnorderedElementsAre(DC1 + port, DC2 + port)) << service.name;
    }
    const struct {
        const char *name, *address, *site, *nbHost;
        bool closest;
    } cases[] = {{DC1, "10.77.0.1", DEFAULT_SITE, "dc1", true},
                 {DC2, "10.77.2.1", "Branch", "dc2", false}};
    for (const auto& c : cases) {
        const DCInfoPtr dc = getDCInfo(c.name, Sniff::never);
        ASSERT_TRUE(dc && dc->up) << c.name;
        EXPECT_EQ(dc->address, c.address);
        EXPECT_EQ(dc->domain, "corp.test");
        EXPECT_EQ(dc->forest, "corp.test");
        EXPECT_EQ(dc->nbDomain, "corp");
        EXPECT_EQ(dc->nbHost, c.nbHost);
        EXPECT_EQ(dc->site, c.site);
        EXPECT_EQ(dc->clientSite, DEFAULT_SITE);
        EXPECT_EQ(dc->has(DS_CLOSEST), c.closest);
        for (const DSFlag flag : {DS_GC, DS_LDAP, DS_KDC, DS_TIME_SERVER, DS_WRITABLE})
            EXPECT_TRUE(dc->has(flag));
        EXPECT_EQ(blockedServicesText(*dc), "");
    }
}

TEST_F(DiscoveryInDomain, FindsAnotherControllerAndKeepsTheFavorite) {
    ASSERT_EQ(nearest(), DC1);
    const ServerList others = getOtherDC("corp.test", ServiceType::kdc, {DC1});
    ASSERT_EQ(others.size(), 1u);
    EXPECT_EQ(others.front().name, DC2);
    EXPECT_TRUE(getOtherDC("corp.test", ServiceType::kdc, {DC1, DC2}).empty());
    EXPECT_EQ(getDCForDomain("corp.test", ServiceType::kdc), DC1);
}

TEST_F(DiscoveryInDomain, NoticesThatADeadOneIsBackWithoutWaitingForOneThatHangs) {
    ShiftedClock clock;
    const auto find = [] { return getOtherDC("corp.test", ServiceType::ldap, {DC1}).size(); };
    const auto filter = [](const std::string& verdict) {
        outputOf(
            "nft 'add table ip firewall; add counter ip firewall tries; "
            "add chain ip firewall out { type filter hook output priority 0; }; "
            "add rule ip firewall out ip daddr 10.77.2.1 tcp dport 389 tcp flags syn counter name "
            "tries " +
            verdict + "'");
    };
    const auto tries = [] {
        return outputOf("nft reset counter ip firewall tries | grep -o 'packets [0-9]*'");
    };
    ASSERT_EQ(find(), 1u);
    clock.advance(seconds(600));
    reportFailure(DC2);
    filter("reject with tcp reset");
    for (int i = 0; i < 2; ++i) EXPECT_EQ(find(), 0u) << "it is still starting";
    EXPECT_EQ(tries(), "packets 1\n") << "each look-up would ask many times";
    outputOf("nft delete table ip firewall");
    clock.advance(seconds(1));
    EXPECT_EQ(find(), 1u) << "it is back";
    reportFailure(DC2);
    EXPECT_EQ(find(), 0u) << "it answers pings, and fails all the same";

    networkState().flush();
    Props().loadText(PATIENT + std::string("quorad.tcp.connect.timeout: 1\n"));
    filter("drop");
    EXPECT_EQ(find(), 0u);
    EXPECT_NE(tries(), "packets 0\n");
    EXPECT_EQ(find(), 0u);
    EXPECT_EQ(tries(), "packets 0\n") << "a filtered port is tried again";
    outputOf("nft delete table ip firewall");
    Props().loadText(PATIENT);
}

TEST_F(DiscoveryInDomain, FollowsTheHostsSite) {
    EXPECT_EQ(nearest(), DC1);
    EXPECT_EQ(loadSetting("site"), DEFAULT_SITE);
    moveTo("10.77.2.9");
    networkState().flush();
    EXPECT_EQ(nearest(), DC2);
    EXPECT_EQ(loadSetting("site"), "Branch");
    EXPECT_EQ(getPreferredSite("corp.test"), "Branch");
    moveTo("10.77.0.2");
    networkState().flush();
    EXPECT_EQ(nearest(), DC1);
}

TEST_F(DiscoveryInDomain, StartsWithWhoServedLast) {
    moveTo("10.77.2.9");
    EXPECT_EQ(nearest(), DC2);
    moveTo("10.77.0.2");
    networkState().flush();
    EXPECT_EQ(getDCForDomain("corp.test", ServiceType::ldap), DC2);
    EXPECT_EQ(nearest(), DC1);
}

TEST_F(DiscoveryInDomain, LeavesADeadOneOut) {
    moveTo("10.77.2.9");
    EXPECT_EQ(nearest(), DC2);
    onDC2(
        "nft 'add table ip trouble; add chain ip trouble in { type filter hook input priority 0; "
        "policy drop; }'");
    // Known to be up until somebody says otherwise.
    EXPECT_EQ(nearest(), DC2);
    reportFailure(DC2);
    const auto start = monotonicNow();
    EXPECT_EQ(nearest(), DC1);
    networkState().flush();
    EXPECT_EQ(nearest(), DC1);
    EXPECT_LT(monotonicNow() - start, seconds(10));
    EXPECT_FALSE(getDCInfo(DC2, Sniff::never)->up);
    onDC2("nft delete table ip trouble");
}

TEST_F(DiscoveryInDomain, RefreshesASilentDomainWithOneSearch) {
    Props().loadText(
        "dc.fast.sweep.pattern: 0.1\ndc.deep.sweep.pattern: 0.1\ndomain.dead.cache.refresh: 0\n");
    outputOf(
        "nft 'add table ip silence; add counter ip silence pings; "
        "add chain ip silence out { type filter hook output priority 0; }; "
        "add rule ip silence out udp dport 389 counter name pings; "
        "add chain ip silence in { type filter hook input priority 0; }; "
        "add rule ip silence in udp sport 389 drop'");
    const auto pings = [] {
        return outputOf("nft reset counter ip silence pings | grep -o 'packets [0-9]*'");
    };
    EXPECT_TRUE(getDCsForDomain(
                    "corp.test", ServiceType::ldap,
                    GETDC_FLAGS_DONT_READ_CACHE | GETDC_FLAGS_IGNORE_KSET | GETDC_FLAGS_DEEP_SWEEP)
                    .empty());
    const std::string ofOneSearch = pings();
    refresh();
    EXPECT_EQ(pings(), ofOneSearch);
    outputOf("nft delete table ip silence");
    Props().loadText(PATIENT);
}

}  // namespace
}  // namespace zorv
