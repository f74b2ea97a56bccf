// A question to a local daemon and its answer, beside a bare exchange of the same bytes over a UNIX
// socket.
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "bench/comparison.h"
#include "bench/passwd_messages.h"
#include "client/server.h"

namespace {

// Compares a request and its reply through the session calls with bare reads and writes of as many
// bytes as the messages hold. Both use a UNIX stream socket at the same path. A thread of this
// process plays the daemon: it accepts one connection and answers until that ends. A client may
// therefore connect once its `Daemon` is constructed, and must be done with the connection before
// that object is destroyed.
const char PATH[] = "/tmp/local_rpc_bench";

// Serves one connection in a thread of its own.
template <class Serve>
class Daemon {
public:
    // A socket file left by an earlier run would make `bind` fail, so it is removed first. Binding
    // and listening happen here and not in the thread, so a client can connect as soon as the
    // constructor returns, even before `accept` is called.
    explicit Daemon(Serve serve) {
        unlink(PATH);
        sockaddr_un address{AF_UNIX, {}};
        strcpy(address.sun_path, PATH);
        const int listener = socket(AF_UNIX, SOCK_STREAM, 0);
        if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
            listen(listener, 1) != 0)
            abort();
        m_thread = std::thread([=] {
            const int connection = accept(listener, nullptr, nullptr);
            serve(connection);
            close(connection);
            close(listener);
        });
    }
    // Waits until `serve` has returned, which would take forever with a client still connected.
    ~Daemon() { m_thread.join(); }

private:
    std::thread m_thread;
};

// Two processes that wake each other up suffer from all others; the quickest run tells the most.
void compare(benchmark::internal::Benchmark* benchmark) {
    benchmark->UseRealTime()->Repetitions(50)->MinTime(0.02)->DisplayAggregatesOnly();
    // The reporter knows this statistic by its name "min". It sees the median too, but keeps the
    // smaller of the two.
    benchmark->ComputeStatistics("min", [](const std::vector<double>& runs) {
        return *std::min_element(runs.begin(), runs.end());
    });
}

void BareExchange(benchmark::State& state) {
    // Only the sizes of the messages are used. What travels is zeros, and both sizes must fit the
    // buffers of 1,024 bytes.
    const size_t questionSize = MsgGetData(question()).size();
    const size_t answerSize = MsgGetData(answer()).size();
    char buffer[1024] = {};
    const Daemon daemon([=](int connection) {
        char bytes[1024] = {};
        // `read` returns 0 once the client has closed its end, and that ends the loop.
        while (read(connection, bytes, questionSize) > 0 &&
               write(connection, bytes, answerSize) > 0) {
        }
    });
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, PATH);
    const int connection = socket(AF_UNIX, SOCK_STREAM, 0);
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) abort();
    for (auto _ : state)
        if (write(connection, buffer, questionSize) < 0 || read(connection, buffer, answerSize) < 0)
            abort();
    // Has to come before `daemon` is destroyed, whose thread is still waiting in `read`.
    close(connection);
}
BENCHMARK(BareExchange)->Apply(compare);

void RequestAndReply(benchmark::State& state) {
    // Both ends get the same setting.
    const auto sign = static_cast<Skein2MsgSignSetting>(state.range(0));
    const Daemon daemon([=](int connection) {
        SessionStatus status;
        const auto session = SessionAccept(connection, connection, Deadline::never(),
                                           VSXPrivGetMsgTable(), sign, status);
        while (SessionRecv(session, Deadline::never(), status))
            SessionServerSend(session, answer(), Deadline::never());
    });
    SessionStatus status;
    // Declared after `daemon` and so destroyed before it, which lets go of the session ahead of
    // the join.
    const auto session = SessionConnect(PATH, VSXPrivGetMsgTable(),
                                        Deadline::after(std::chrono::seconds(10)), sign, status);
    for (auto _ : state) {
        const MsgHandle reply =
            SessionSend(session, question(), Deadline::after(std::chrono::seconds(60)), status);
        // Decoding the first two fields belongs to the measured time. A reply that does not have
        // them aborts the program.
        bool isFound;
        std::string_view name;
        if (MsgReadBool(reply, isFound) != MSG_SUCCESS || MsgReadString(reply, name) != MSG_SUCCESS)
            abort();
    }
}
// The argument's name becomes part of the benchmark's name, "signed:0", by which the comparison
// finds it. The run with 2 is timed but compared with nothing.
BENCHMARK(RequestAndReply)->ArgName("signed")->Arg(0)->Arg(2)->Apply(compare);

const Comparison EXCHANGE{"local request and reply beside a bare exchange",
                          "RequestAndReply/signed:0", "BareExchange", Limit::atMost, 1.5};

}  // namespace
