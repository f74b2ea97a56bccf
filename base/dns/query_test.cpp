#include "base/dns/query.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "base/dns/cache.h"
#include "base/dns/lookup.h"
#include "base/dns/servers.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_name_server.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using namespace std::chrono_literals;

using Lines = std::vector<std::string>;

constexpr const char* FIRST = "127.0.0.2";
constexpr const char* SECOND = "127.0.0.3";

// Two servers with the same zones; the first is the one that is asked.
class Query : public testing::Test {
protected:
    static void SetUpTestSuite() {
        first = new NameServer(FIRST);
        second = new NameServer(SECOND);
        Props().loadText(VS("dns.servers: %s %s\n", FIRST, SECOND));
        Props().loadText("dns.udp.timeouts: 1\n");
        // Later sweeps would have to wait for each other.
        Props().loadText("dns.startup.sweep.count: 1000\n");
    }
    static void TearDownTestSuite() {
        delete first;
        delete second;
    }
    void SetUp() override {
        saveSetting("dns.server", "", SettingAccess::open);
        flushDnsServers();
    }

    // Look-ups that wait for nobody take a few milliseconds.
    template <class Action>
    static void expectQuick(Action action) {
        const auto start = std::chrono::steady_clock::now();
        action();
        EXPECT_LT(std::chrono::steady_clock::now() - start, 500ms);
    }

    static inline NameServer* first;
    static inline NameServer* second;
};

Lines sorted(Lines lines) {
    std::ranges::sort(lines);
    return lines;
}

Lines dig(const std::string& arguments) {
    return sorted(
        tokenize(outputOf("dig +short +norecurse @" + std::string(FIRST) + " " + arguments), "\n"));
}

TEST_F(Query, FindsTheHostsThatDigFinds) {
    for (const char* name : {"one", "three", "alias", "many", "v6only", "nothing"}) {
        const std::string host = std::string(name) + ".example.test";
        Lines addresses;
        if (const HostentPtr found = queryHost(host, RouteCheck::no)) {
            addresses = found->addresses;
            for (const std::string& alias : found->aliases)
                if (alias != host) addresses.push_back(alias + ".");
            if (found->name != host && !found->name.empty()) addresses.push_back(found->name + ".");
        }
        EXPECT_EQ(sorted(addresses), dig(host + " A")) << host;
    }
}

TEST_F(Query, FindsTheServicesThatDigFinds) {
    for (const char* name : {"_ldap._tcp", "_many._tcp", "_none._tcp", "sites.three"}) {
        const std::string service = std::string(name) + ".example.test";
        Lines lines;
        if (const SrvRecordsPtr found = querySrvRecords(service))
            for (const SrvRecord& s : *found)
                lines.push_back(VS("%u %u %u %s.", s.priority, s.weight, s.port, s.target.c_str()));
        EXPECT_EQ(sorted(lines), dig(service + " SRV")) << service;
    }
}

TEST_F(Query, FindsTheNamesThatDigFinds) {
    for (const char* address : {"10.0.0.1", "10.0.0.2", "10.0.0.77"}) {
        Lines names;
        if (const HostentPtr found = queryPtr(address)) names.push_back(found->name + ".");
        EXPECT_EQ(names, dig(std::string("-x ") + address)) << address;
    }
    EXPECT_EQ(FindPtrFromDns("10.0.0.2"), "three.example.test");
    EXPECT_EQ(FindPtrFromDns("10.0.0.77"), "");
    for (const char* text : {"", "fd00::1", "10.0.0.300", "one.example.test"})
        EXPECT_FALSE(queryPtr(text)) << text;
}

TEST_F(Query, TellsNoNameFromNoRecords) {
    for (int cached : {0, 1}) {
        const HostentPtr v6only = queryHost("v6only.example.test", RouteCheck::no);
        ASSERT_TRUE(v6only) << cached;
        EXPECT_THAT(v6only->addresses, IsEmpty());
        EXPECT_FALSE(queryHost("nothing.example.test", RouteCheck::no));
        EXPECT_FALSE(queryHost("dangling.example.test", RouteCheck::no));
        EXPECT_FALSE(querySrvRecords("_a.three.example.test"));
        EXPECT_THAT(querySrvRecords("sites.three.example.test"), testing::Pointee(IsEmpty()));
    }
    EXPECT_FALSE(queryHost(std::string(300, 'x') + ".test", RouteCheck::no));
    EXPECT_FALSE(querySrvRecords("no-service"));
    EXPECT_THAT(dnsServersStateText(), Not(HasSubstr("Dead")));
}

TEST_F(Query, LeavesASilentServerOutUntilItRecovers) {
    ShiftedClock clock;
    ASSERT_TRUE(queryHost("one.example.test", RouteCheck::no));
    {
        const PacketFilter silent(VS("ip daddr %s drop", FIRST));
        // The first who needs it pays: one second over UDP, one over TCP.
        EXPECT_TRUE(queryHost("three.example.test", RouteCheck::no));
        expectQuick([] {
            EXPECT_TRUE(queryHost("alias.example.test", RouteCheck::no));
            // This one would be asked of every server.
            EXPECT_FALSE(queryHost("nothing.example.test", RouteCheck::no));
        });
        EXPECT_EQ(FindGoodDnsServer(false), SECOND);
        EXPECT_THAT(dnsServersStateText(), HasSubstr("Dead"));
    }
    clock.advance(61s);
    expectQuick([] { EXPECT_FALSE(queryHost("nowhere.example.test", RouteCheck::no)); });
    EXPECT_THAT(dnsServersStateText(), Not(HasSubstr("Dead")));
}

TEST_F(Query, WaitsForASlowServer) {
    Props().loadText("dns.udp.timeouts: 1 2\n");
    ASSERT_TRUE(queryHost("one.example.test", RouteCheck::no));
    first->hang();
    std::jthread wakes([] {
        std::this_thread::sleep_for(1200ms);
        first->proceed();
    });
    EXPECT_TRUE(queryHost("three.example.test", RouteCheck::no));
    EXPECT_EQ(FindGoodDnsServer(false), FIRST);
    Props().loadText("dns.udp.timeouts: 1\n");
}

TEST_F(Query, GoesToAnotherServerWhenTcpIsRefused) {
    ASSERT_TRUE(queryHost("one.example.test", RouteCheck::no));
    const PacketFilter refused(VS("ip daddr %s tcp dport 53 reject with tcp reset", FIRST));
    expectQuick([] {
        EXPECT_THAT(querySrvRecords("_many._tcp.example.test"), testing::Pointee(SizeIs(60)));
        EXPECT_TRUE(queryHost("three.example.test", RouteCheck::no));
    });
    EXPECT_THAT(dnsServersStateText(), Not(HasSubstr("Dead")));
}

TEST_F(Query, FailsWhenNobodyAnswersAndRecovers) {
    ShiftedClock clock;
    Props().loadText("dns.sweep.pattern: u1\n");
    ASSERT_TRUE(queryHost("one.example.test", RouteCheck::no));
    {
        const PacketFilter refused("tcp dport 53 reject with tcp reset; udp dport 53 reject");
        EXPECT_THROW(queryHost("three.example.test", RouteCheck::no), DNSUnavailableException);
        EXPECT_FALSE(isDnsUp());
        EXPECT_FALSE(isDnsAlive());
        expectQuick([] {
            EXPECT_THROW(queryHost("three.example.test", RouteCheck::no), DNSUnavailableException);
        });
    }
    clock.advance(61s);
    // Nothing was learned while nobody answered.
    EXPECT_TRUE(queryHost("three.example.test", RouteCheck::no));
    EXPECT_TRUE(isDnsUp());
    EXPECT_TRUE(isDnsAlive());
}

TEST_F(Query, SweepsOnATimerOnlyWhenDue) {
    const auto sweeps = [] {
        const std::string text = dnsServersStateText();
        return std::stoi(text.substr(text.find("Total Sweeps:") + strlen("Total Sweeps:")));
    };
    ShiftedClock clock;
    rebuildServerList();
    const int before = sweeps();
    EXPECT_EQ(periodicDnsResweep(), 60);
    EXPECT_EQ(sweeps(), before);
    clock.advance(3601s);
    periodicDnsResweep();
    EXPECT_GT(sweeps(), before);
    EXPECT_EQ(favoriteServerLooker(DnsTransport::udp, false)->server(), FindGoodDnsServer(false));
}

TEST_F(Query, FollowsTheConfiguredServers) {
    ASSERT_TRUE(queryHost("one.example.test", RouteCheck::no));
    EXPECT_EQ(FindGoodDnsServer(false), FIRST);
    const std::string before = Props().getProperty("dns.servers");
    Props().loadText(VS("dns.servers: %s\n", SECOND));
    EXPECT_EQ(FindGoodDnsServer(false), SECOND);

    ShiftedClock clock;
    Props().loadText("dns.servers: \n");
    std::ofstream("/etc/resolv.conf") << "nameserver " << FIRST << " # primary\n";
    EXPECT_EQ(FindGoodDnsServer(false), FIRST);
    std::ofstream("/etc/resolv.conf") << "nameserver " << SECOND << "\n";
    EXPECT_EQ(FindGoodDnsServer(false), FIRST);
    clock.advance(6s);
    EXPECT_EQ(FindGoodDnsServer(false), SECOND);
    // The favorite is kept for later lists and processes.
    Props().loadText("dns.servers: " + before + "\n");
    EXPECT_EQ(FindGoodDnsServer(false), SECOND);
}

}  // namespace
}  // namespace zorv
