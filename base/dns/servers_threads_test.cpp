#include "base/dns/servers.h"

#include <gmock/gmock.h>

#include <atomic>
#include <barrier>
#include <latch>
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

constexpr int THREADS = 8;

template <class Action>
void inThreads(Action action) {
    std::barrier start(THREADS);
    std::vector<std::jthread> threads;
    for (int i = 0; i < THREADS; ++i)
        threads.emplace_back([&, i] {
            start.arrive_and_wait();
            EXPECT_NO_THROW(action(i));
        });
}

class ServersThreads : public testing::Test {
protected:
    static void useServers(const char* servers) {
        // A busy machine's servers are slow, not dead.
        Props().loadText(
            VS("dns.servers: %s\ndns.sweep.pattern: t20,u20\n"
               "dns.udp.timeouts: 20\ndns.tcp.timeout: 20\n",
               servers));
        flushDnsServers();
    }
};

TEST_F(ServersThreads, ShareOneSweep) {
    const ScriptedServer server("127.0.0.3", [](std::string_view question, DnsTransport transport) {
        // Only the sweep asks so.
        if (transport == DnsTransport::tcp) std::this_thread::sleep_for(200ms);
        return answer(question, transport);
    });
    useServers("127.0.0.3");
    inThreads([](int i) { EXPECT_TRUE(queryHost(VS("h%d", i), RouteCheck::no)); });
    EXPECT_EQ(server.questions(), 1U + THREADS);
    EXPECT_THAT(dnsServersStateText(), HasSubstr("Total Sweeps:  1\n"));
}

TEST_F(ServersThreads, SweepAlsoTheListThatComesMeanwhile) {
    const ScriptedServer server("127.0.0.3", answer);
    const ScriptedServer former("127.0.0.2", [](std::string_view question, DnsTransport transport) {
        useServers("127.0.0.3");
        return answer(question, transport);
    });
    useServers("127.0.0.2");
    EXPECT_EQ(sweep(SweepDepth::fast), "127.0.0.3");
}

TEST_F(ServersThreads, AskWhileASweepWaits) {
    std::latch proceed(1);
    const ScriptedServer server("127.0.0.3", answer);
    const ScriptedServer slow("127.0.0.2", [&](std::string_view question, DnsTransport transport) {
        proceed.wait();
        return answer(question, transport);
    });
    useServers("127.0.0.3 127.0.0.2");
    EXPECT_TRUE(queryHost("first", RouteCheck::no));
    std::atomic<bool> swept = false;
    const std::jthread sweeps([&] {
        EXPECT_NO_THROW(resweepIfDue(true));
        swept = true;
    });
    while (slow.questions() == 0 && !swept) std::this_thread::sleep_for(1ms);
    inThreads([](int i) { EXPECT_TRUE(queryHost(VS("h%d", i), RouteCheck::no)); });
    EXPECT_FALSE(swept);
    proceed.count_down();
}

TEST_F(ServersThreads, SurviveChangesUnderTheirFeet) {
    const ScriptedServer server("127.0.0.3", answer);
    Props().loadText("dns.startup.sweep.count: 1000000\n");
    useServers("127.0.0.3");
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
