// Peers that answer, refuse, stall, close, and one that cannot be reached in time.
#include "base/system/netif.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/time.h>
#include <unistd.h>

#include <thread>

#include "base/foundation/exception.h"

using namespace std::chrono_literals;

namespace zorv {

// A socket on a free port of the loopback interface.
class Peer final {
public:
    explicit Peer(int type, int backlog = 5) : m_socket(socket(AF_INET, type | SOCK_CLOEXEC, 0)) {
        m_address.sin_family = AF_INET;
        m_address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof m_address;
        if (bind(m_socket, as(m_address), size) != 0 ||
            getsockname(m_socket, as(m_address), &size) != 0 ||
            (type == SOCK_STREAM && listen(m_socket, backlog) != 0))
            throwSystemError("peer");
    }
    Peer(const Peer&) = delete;
    ~Peer() { close(m_socket); }

    NetAddr address() const {
        NetAddr address;
        address.init(m_address.sin_addr, ntohs(m_address.sin_port));
        return address;
    }
    int accept() const { return ::accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC); }
    int socket_() const { return m_socket; }

private:
    static sockaddr* as(sockaddr_in& address) { return reinterpret_cast<sockaddr*>(&address); }

    int m_socket;
    sockaddr_in m_address{};
};

// How a call ended, and when.
struct Outcome {
    int rc = 0;
    std::string text;
    std::chrono::milliseconds took{};
};

template <class Action>
static Outcome outcomeOf(Action action) {
    Outcome outcome;
    const auto start = std::chrono::steady_clock::now();
    try {
        action();
    } catch (const BSDSocketsException& e) {
        outcome.rc = e.rc();
        outcome.text = e.what();
    }
    outcome.took = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::steady_clock::now() - start);
    return outcome;
}

TEST(BSDSockets, ExchangesMessages) {
    const Peer peer(SOCK_STREAM);
    BSDSockets client;
    client.connect(peer.address(), SOCK_STREAM);
    const int server = peer.accept();
    // More than the sockets' buffers hold.
    const std::string request(1'000'000, 'q');
    std::string received;
    std::thread reader([&] {
        char buffer[65536];
        while (received.size() < request.size()) {
            const ssize_t n = read(server, buffer, sizeof buffer);
            if (n <= 0) break;
            received.append(buffer, static_cast<size_t>(n));
        }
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
    EXPECT_EQ(answer.getByteString(6), "answer");
    close(server);
}

}  // namespace zorv
