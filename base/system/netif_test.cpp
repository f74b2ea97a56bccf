#include "base/system/netif.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/time.h>

#include <thread>

#include "base/foundation/properties.h"
#include "base/system/test_peer.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace zorv {

// What the call throws: its code, and the system's text for it behind the message.
template <class Action>
static int failureOf(Action action, std::string_view message) {
    try {
        action();
    } catch (const BSDSocketsException& e) {
        EXPECT_EQ(e.what(), std::string(message) + ": " + safeStrerror(e.rc()));
        return e.rc();
    }
    return 0;
}

// A client that waits 100 ms for everything.
class Sockets : public testing::Test {
protected:
    static constexpr auto LIMIT = 100ms;

    Sockets() {
        client.setConnectTimeout(LIMIT);
        client.setSendTimeout(LIMIT);
        client.setRecvTimeout(LIMIT);
    }
    ~Sockets() override {
        // Still -1 when the test made no connection or closed this end itself.
        if (server != -1) close(server);
    }

    void connect() {
        client.connect(peer.address(), SOCK_STREAM);
        server = peer.accept();
    }

    // The call fails with that code, neither before the limit nor much later.
    template <class Action>
    void expectTimeOut(Action action, std::string_view message) {
        const auto took = timeOf([&] { EXPECT_EQ(failureOf(action, message), ETIME); });
        // The lower bound shows that the call really waited; the 3 s above it leave room for a
        // busy machine.
        EXPECT_GE(took, LIMIT);
        EXPECT_LT(took, LIMIT + 3s);
    }

    char buffer[100];
    TestPeer peer{SOCK_STREAM};
    BSDSockets client;
    int server = -1;
};

// A read gives -2 for a time-out, as against -1 for an error of the system, which
// NoticeARefusedDatagram expects.
constexpr const char* TIMED_OUT_READ =
    "BSDSockets::recv - Failed to received data from the socket (ret=-2)!!";

TEST_F(Sockets, ExchangeMessages) {
    connect();
    client.setSendTimeout(10s);
    client.setRecvTimeout(10s);
    // More than the sockets' buffers hold.
    const std::string request(1'000'000, 'q');
    std::string received;
    // Must read while the client sends, since send returns only when the kernel has taken the
    // whole request. The answer goes out after the last byte has come.
    std::thread reader([&] {
        char part[65536];
        for (ssize_t n;
             received.size() < request.size() && (n = read(server, part, sizeof part)) > 0;)
            received.append(part, static_cast<size_t>(n));
        EXPECT_EQ(write(server, "answer", 6), 6);
    });
    NetBuf message(request.substr(0, 10));
    NetBuf rest(request.substr(10));
    message.link(rest);
    client.send(message);
    reader.join();
    EXPECT_EQ(received, request);

    NetBuf answer;
    EXPECT_EQ(client.recv(answer), 6u);
    EXPECT_EQ(write(server, "s", 1), 1);
    EXPECT_EQ(client.recv(answer), 1u);
    EXPECT_EQ(answer.getByteString(7), "answers");
}

TEST_F(Sockets, TellWhyThereIsNoConnection) {
    const auto connectTo = [&](const NetAddr& address) {
        return [&] { client.connect(address, SOCK_STREAM); };
    };
    const char* failed = "BSDSockets::connect - connection to 127.0.0.1 failed.";

    const SilentPort silent;
    expectTimeOut(connectTo(silent.peer().address()), failed);
    EXPECT_TRUE(client.isClosed());

    NetAddr ipv6;
    // init throws, yet leaves the type at IPv6, and that type is what connect turns down next.
    EXPECT_THROW(ipv6.init(NetAddr::IPv6, "::1"), BadDataException);
    EXPECT_EQ(failureOf(connectTo(ipv6), "BSDSockets::connect - Unsupported IPv6 Connection!!"),
              EAFNOSUPPORT);

    connect();
    EXPECT_EQ(failureOf(connectTo(peer.address()),
                        "BSDSOckets::connect - Socket Already open (fd=" +
                            std::to_string(client.getSocket()) + "). Close it first"),
              EALREADY);
    client.send("still open");
    EXPECT_EQ(read(server, buffer, sizeof buffer), 10);

    client.disconnect();
    peer.hangUp();
    EXPECT_EQ(failureOf(connectTo(peer.address()), failed), ECONNREFUSED);
    EXPECT_TRUE(client.isClosed());
    EXPECT_EQ(
        failureOf([&] { client.send("x"); }, "BSDSockets::send - The socket is not connected!!"),
        ENOTCONN);
    EXPECT_EQ(failureOf([&] { client.recv(buffer, 1); },
                        "BSDSockets::recv - The socket is not connected!!"),
              ENOTCONN);
}

TEST_F(Sockets, EndTheirWaits) {
    connect();
    const auto receive = [&] { client.recv(buffer, sizeof buffer); };
    expectTimeOut(receive, TIMED_OUT_READ);

    // The deadline comes first.
    client.setRecvTimeout(1min);
    client.setDeadline(Deadline::after(LIMIT));
    expectTimeOut(receive, TIMED_OUT_READ);

    // A peer that reads nothing takes a part only.
    client.setDeadline(Deadline::never());
    const std::string much(10'000'000, 'x');
    const auto took = timeOf([&] {
        try {
            client.send(much);
            ADD_FAILURE() << "all was sent";
        } catch (const BSDSocketsException& e) {
            EXPECT_EQ(e.rc(), ETIME);
            EXPECT_THAT(e.what(),
                        HasSubstr("Failed to send all buffer (ret=-2) (No of bytes sent="));
        }
    });
    EXPECT_LT(took, LIMIT + 3s);
    EXPECT_FALSE(client.isClosed());
}

TEST_F(Sockets, EndTheirWaitsUnderSignals) {
    connect();
    struct sigaction handler {};
    // The handler does nothing but must exist, as SIGALRM would otherwise end the process. Without
    // SA_RESTART, the signals can interrupt a system call that is waiting.
    handler.sa_handler = [](int) {};
    struct sigaction before;
    sigaction(SIGALRM, &handler, &before);
    const itimerval often{{0, 10'000}, {0, 10'000}}, off{};
    setitimer(ITIMER_REAL, &often, nullptr);
    // An alarm every 10 ms gives about ten interruptions within the 100 ms; they must neither end
    // the wait early nor start it anew.
    expectTimeOut([&] { client.recv(buffer, sizeof buffer); }, TIMED_OUT_READ);
    // The timer stops before the old handler returns, or a late alarm could meet the default
    // action.
    setitimer(ITIMER_REAL, &off, nullptr);
    sigaction(SIGALRM, &before, nullptr);
}

TEST_F(Sockets, NoticeThatThePeerHasClosed) {
    connect();
    EXPECT_EQ(write(server, "bye", 3), 3);
    close(std::exchange(server, -1));
    EXPECT_EQ(client.recv(buffer, sizeof buffer), 3u);
    EXPECT_EQ(failureOf([&] { client.recv(buffer, 1); },
                        "BSDSockets::recv - received 0 byte as connection is closed"),
              ECONNABORTED);
    EXPECT_FALSE(client.isClosed());
    // The kernel accepts these bytes, so the first send succeeds. The reset comes back afterwards
    // and makes the next one fail.
    client.send("the peer answers this with a reset");
    EXPECT_EQ(
        failureOf([&] { client.send("x"); },
                  "BSDSockets::send - Failed to send all buffer (ret=-1) (No of bytes sent=0)!"),
        EPIPE);
}

TEST_F(Sockets, NoticeARefusedDatagram) {
    TestPeer gone(SOCK_DGRAM);
    client.connect(gone.address(), SOCK_DGRAM);
    gone.hangUp();
    // UDP sends without knowing whether anyone listens. The refusal comes back as an ICMP message,
    // which a connected socket reports at a later call, here recv.
    client.send("anybody there?");
    EXPECT_EQ(failureOf([&] { client.recv(buffer, 1); },
                        "BSDSockets::recv - Failed to received data from the socket (ret=-1)!!"),
              ECONNREFUSED);
}

TEST_F(Sockets, WorkWithManyOpenFiles) {
    const rlimit limit{2000, 2000};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    const int high = fcntl(0, F_DUPFD, 1500);
    std::vector<int> open;
    while (open.empty() || open.back() < 1100) open.push_back(dup(0));
    connect();
    // 1024 is FD_SETSIZE, the bound for descriptors in select; the waits must work beyond it. dup
    // takes the lowest free number, so the loop has filled those below.
    EXPECT_GT(client.getSocket(), 1024);
    client.send("x");
    EXPECT_EQ(write(server, "y", 1), 1);
    EXPECT_EQ(client.recv(buffer, sizeof buffer), 1u);
    open.push_back(high);
    for (const int descriptor : open) close(descriptor);
}

TEST_F(Sockets, FindTheirPeerByName) {
    EXPECT_EQ(client.resolveName("localhost").toString(), "127.0.0.1");
    // The .invalid domain is reserved and never resolves. A failed lookup leaves the earlier
    // address in place.
    EXPECT_THROW(client.resolveName("nobody.invalid"), BSDSocketsException);
    EXPECT_EQ(client.getAddress().toString(), "127.0.0.1");
}

TEST(SocketTimeouts, AreOffWhenTheyAreMinusOne) {
    Props().loadText("ldap.recv.timeout: -1\n");
    const TestPeer peer(SOCK_STREAM);
    BSDSockets client;
    // The client has already read the property; removing it keeps the value from other tests.
    Props().deleteProperty("ldap.recv.timeout");
    client.connect(peer.address(), SOCK_STREAM);
    const Deadline deadline = Deadline::after(100ms);
    client.setDeadline(deadline);
    char byte;
    EXPECT_THROW(client.recv(&byte, 1), BSDSocketsException);
    // recv lasted until the deadline, so -1 wasn't taken for a time-out that is already over.
    EXPECT_TRUE(deadline.hasPassed());
}

}  // namespace zorv
