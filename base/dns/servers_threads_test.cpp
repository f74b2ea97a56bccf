#include "base/dns/servers.h"

#include <gmock/gmock.h>

#include <barrier>
#include <thread>

#include "base/dns/cache.h"
#include "base/dns/query.h"
#include "base/dns/test_server.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

using testing::HasSubstr;
using namespace std::chrono_literals;
using Answers = std::vector<std::string>;

Answers answer(std::string_view question, DnsTransport) {
    return {TestReply(question).addAddress(TestReply::nameAsked(question), "10.0.0.1").bytes()};
}
Answers silence(std::string_view, DnsTransport) { return {}; }

constexpr int THREADS = 8;

template <class Action>
void inThreads(Action action) {
    std::barrier start(THREADS);
    std::vector<std::jthread> threads;
    for (int i = 0; i < THREADS; ++i)
        threads.emplace_back([&, i] {
            start.arrive_and_wait();
            action(i);
        });
}

TEST(ServersThreads, ShareOneSweep) {
    Props().loadText("dns.servers: 127.0.0.2 127.0.0.3\ndns.sweep.pattern: u1\n");
    const ScriptedServer silent("127.0.0.2", silence);
    const ScriptedServer server("127.0.0.3", answer);
    flushDnsServers();
    const auto start = monotonicNow();
    inThreads([](int i) { EXPECT_TRUE(queryHost(VS("h%d", i), RouteCheck::no)); });
    EXPECT_LT(monotonicNow() - start, 1500ms);
    EXPECT_EQ(silent.questions(), 1U);
    EXPECT_EQ(server.questions(), 1U + THREADS);
    EXPECT_THAT(dnsServersStateText(), HasSubstr("Total Sweeps:  1\n"));
}

TEST(ServersThreads, SweepAlsoTheListThatComesMeanwhile) {
    Props().loadText("dns.servers: 127.0.0.2\ndns.sweep.pattern: u1\n");
    const ScriptedServer silent("127.0.0.2", silence);
    const ScriptedServer server("127.0.0.3", answer);
    flushDnsServers();
    const std::jthread changes([] {
        std::this_thread::sleep_for(100ms);
        Props().loadText("dns.servers: 127.0.0.3\n");
        flushDnsServers();
    });
    EXPECT_EQ(sweep(SweepDepth::fast), "127.0.0.3");
}

TEST(ServersThreads, AskWhileASweepWaits) {
    Props().loadText("dns.servers: 127.0.0.2 127.0.0.3\ndns.sweep.pattern: u1\n");
    const ScriptedServer silent("127.0.0.2", silence);
    const ScriptedServer server("127.0.0.3", answer);
    flushDnsServers();
    EXPECT_TRUE(queryHost("first", RouteCheck::no));
    const std::jthread sweeps([] { resweepIfDue(true); });
    std::this_thread::sleep_for(100ms);
    const auto start = monotonicNow();
    inThreads([](int i) { EXPECT_TRUE(queryHost(VS("h%d", i), RouteCheck::no)); });
    EXPECT_LT(monotonicNow() - start, 500ms);
}

TEST(ServersThreads, SurviveChangesUnderTheirFeet) {
    Props().loadText("dns.servers: 127.0.0.3\ndns.startup.sweep.count: 1000000\n");
    const ScriptedServer server("127.0.0.3", answer);
    flushDnsServers();
    inThreads([](int i) {
        for (int round = 0; round < 50; ++round) {
            EXPECT_TRUE(queryHost(VS("h%d", round), RouteCheck::no));
            EXPECT_TRUE(querySrvRecords(VS("_a._b.h%d", round)));
            if (i == 0) flushDnsServers();
            if (i == 1) dnsServersStateText();
            if (i == 2) resweepIfDue(true);
            if (i == 3) dnsCache().flush();
        }
    });
    EXPECT_TRUE(isDnsAlive());
}

}  // namespace
}  // namespace zorv
