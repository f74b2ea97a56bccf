// For tests: listening sockets that stand in for peers, and a stopwatch.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <string>

#include "base/foundation/exception.h"
#include "base/system/netaddr.h"
#include "safe/descriptor.h"

namespace zorv {

// A socket that is bound to the address and port, and listens when it is a stream.
inline Descriptor listenAt(const std::string& address, uint16_t port, int type) {
    Descriptor descriptor(socket(AF_INET, type | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in local{};
    local.sin_family = AF_INET;
    local.sin_port = htons(port);
    local.sin_addr.s_addr = inet_addr(address.c_str());
    if (bind(descriptor, reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0 ||
        (type == SOCK_STREAM && listen(descriptor, SOMAXCONN) != 0))
        throwSystemError("listenAt " + address);
    return descriptor;
}

// A socket on a free loopback port. It neither accepts nor answers unless the test does so.
class TestPeer final {
public:
    explicit TestPeer(int type, int backlog = 5) : m_socket(socket(AF_INET, type, 0)) {
        m_address.sin_family = AF_INET;
        m_address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof m_address;
        auto* address = reinterpret_cast<sockaddr*>(&m_address);
        if (bind(m_socket, address, size) != 0 || getsockname(m_socket, address, &size) != 0 ||
            (type == SOCK_STREAM && listen(m_socket, backlog) != 0))
            throwSystemError("TestPeer");
    }
    TestPeer(const TestPeer&) = delete;
    TestPeer& operator=(const TestPeer&) = delete;
    ~TestPeer() { hangUp(); }

    // Closes the socket, so that connections to the port are refused.
    void hangUp() {
        if (m_socket != -1) close(m_socket);
        m_socket = -1;
    }

    int accept() const { return ::accept(m_socket, nullptr, nullptr); }
    const sockaddr_in& socketAddress() const { return m_address; }
    int port() const { return ntohs(m_address.sin_port); }
    NetAddr address() const {
        NetAddr address;
        address.init(m_address.sin_addr, ntohs(m_address.sin_port));
        return address;
    }

private:
    int m_socket;
    sockaddr_in m_address{};
};

// A port at which connection attempts time out, because its listen queue is full.
class SilentPort final {
public:
    SilentPort() : m_peer(SOCK_STREAM, 0) {
        const sockaddr_in& address = m_peer.socketAddress();
        if (::connect(m_client, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            throwSystemError("SilentPort");
    }
    SilentPort(const SilentPort&) = delete;
    SilentPort& operator=(const SilentPort&) = delete;
    ~SilentPort() { close(m_client); }

    const TestPeer& peer() const { return m_peer; }

private:
    TestPeer m_peer;
    int m_client = socket(AF_INET, SOCK_STREAM, 0);
};

template <class Action>
std::chrono::milliseconds timeOf(Action action) {
    const auto start = std::chrono::steady_clock::now();
    action();
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() -
                                                                 start);
}

}  // namespace zorv
