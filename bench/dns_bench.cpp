// Look-ups from the cache, and one that has to ask beside the least that asking takes.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/dns/query.h"
#include "base/dns/test_server.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "bench/ratio.h"

namespace {

using namespace zorv;

// Times `queryHost` against a scripted DNS server on a loopback address. The cached benchmark
// repeats one question, on one thread and on eight. The uncached one bypasses the cache and
// alternates with a bare UDP exchange with the same server; the ratio of the two total times is
// what it reports.
constexpr const char* SERVER = "127.0.0.2";
constexpr const char* HOST = "dc1.example.test";

// The server is made by the first call only and never destroyed, while the property is loaded
// again on each call.
void startServer() {
    static const ScriptedServer& server =
        *new ScriptedServer(SERVER, [](std::string_view question, DnsTransport) {
            return std::vector{TestReply(question).addAddress(HOST, "10.0.0.1").bytes()};
        });
    benchmark::DoNotOptimize(server);
    Props().loadText("dns.servers: 127.0.0.2\n");
}

void cachedLookup(benchmark::State& state) {
    // One thread sets up for all of them. The library holds the threads at the start of the loop
    // until each has arrived, so no look-up comes before the server.
    if (state.thread_index() == 0) startServer();
    for (auto _ : state) benchmark::DoNotOptimize(queryHost(HOST, RouteCheck::no));
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(cachedLookup)->Threads(1)->Threads(8)->UseRealTime();

// Opens a socket, connects, sends, polls, receives and closes.
void exchange(std::string_view question) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(53);
    address.sin_addr.s_addr = inet_addr(SERVER);
    const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    pollfd waiting{descriptor, POLLIN, 0};
    char answer[512];
    // A poll that sees no answer within a second throws like a failed call, so a lost packet is
    // not counted as an exchange.
    if (connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        send(descriptor, question.data(), question.size(), 0) < 0 || poll(&waiting, 1, 1000) != 1 ||
        recv(descriptor, answer, sizeof answer, 0) < 0)
        throwSystemError("exchange");
    close(descriptor);
}

// The two take turns, so that what else the machine does strikes both.
void uncachedLookup(benchmark::State& state) {
    startServer();
    const NetBuf question = encodeDnsQuestion(HOST, DnsType::A, true);
    std::chrono::duration<double> plain{}, lookup{};
    for (auto _ : state) {
        const auto start = monotonicNow();
        exchange(question.data());
        const auto middle = monotonicNow();
        queryHost(HOST, RouteCheck::no, Deadline::never(), CacheUse::bypass);
        const auto end = monotonicNow();
        plain += middle - start;
        lookup += end - middle;
        // The time of the iteration is the look-up's alone; the plain exchange enters just the
        // ratio. Sums of 0.9 s and 0.75 s, for instance, give 1.2, which is within the limit.
        state.SetIterationTime(std::chrono::duration<double>(end - middle).count());
    }
    reportRatio("uncached DNS look-up beside a plain exchange", lookup / plain, Limit::atMost, 1.3);
}
BENCHMARK(uncachedLookup)->UseManualTime()->Iterations(20000);

}  // namespace
