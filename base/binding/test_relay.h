// For tests: a relay between this host and a server, which can split, cut and rewrite messages.
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/dns/test_daemon.h"
#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "safe/descriptor.h"

namespace zorv {

// Takes over all new connections to one port of the server.
class Relay final {
public:
    explicit Relay(const std::string& server, uint16_t port = 389)
        : m_server(addressOf(server, port)),
          m_table("ip relay" + std::to_string(port)),
          m_listener(makeSocket()) {
        const sockaddr_in local = addressOf("127.0.0.1", port);
        const int on = 1;
        setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        if (bind(m_listener, reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0 ||
            listen(m_listener, 5) != 0)
            throwSystemError("Relay");
        // Redirect all connections but the relay's own.
        outputOf("nft 'add table " + m_table + "; add chain " + m_table +
                 " out { type nat hook output priority -100; }; add rule " + m_table +
                 " out ip daddr " + server + " tcp dport " + std::to_string(port) +
                 " meta mark != 1 redirect'");
        m_thread = std::thread([this] { serve(); });
    }
    Relay(const Relay&) = delete;
    Relay& operator=(const Relay&) = delete;
    ~Relay() {
        outputOf("nft delete table " + m_table);
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
    }

    // Delivers the server's messages in pieces of that size.
    void split(size_t pieceSize) { m_pieceSize = pieceSize; }
    // Lets only `size` more bytes from the server through.
    void cutAfter(size_t size) { m_left = size; }

    // For protocols whose messages begin with their length in four bytes, as SMB and protected LDAP
    // do: the client gets what `rewrite` makes of each whole message of the server. Call this
    // between two messages; an empty function ends it.
    using Rewrite = std::function<std::string(std::string message)>;
    void rewriteMessages(Rewrite rewrite) {
        const std::lock_guard hold(m_mutex);
        m_rewrite = std::move(rewrite);
    }

    // Closes the open connections, as a server does with idle ones.
    void hangUp() {
        const std::lock_guard hold(m_mutex);
        for (const int client : m_clients) shutdown(client, SHUT_RDWR);
    }

    // What the server has sent since the last call.
    std::string takeTraffic() {
        const std::lock_guard hold(m_mutex);
        return std::exchange(m_traffic, {});
    }

private:
    static Descriptor makeSocket() {
        return Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    }
    static sockaddr_in addressOf(const std::string& text, uint16_t port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = inet_addr(text.c_str());
        return address;
    }

    void serve() {
        std::vector<std::jthread> connections;
        for (;;) {
            Descriptor client(accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC));
            if (client < 0) return;
            connections.emplace_back(
                [this, client = std::move(client)]() mutable { serveClient(std::move(client)); });
        }
    }

    void serveClient(Descriptor client) {
        const Descriptor server = makeSocket();
        const int on = 1, mark = 1;
        setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        setsockopt(server, SOL_SOCKET, SO_MARK, &mark, sizeof mark);
        std::string begun;
        std::unique_lock held(m_mutex);
        m_clients.insert(client);
        held.unlock();
        if (connect(server, reinterpret_cast<const sockaddr*>(&m_server), sizeof m_server) == 0)
            while (passOn(client, server, begun)) {
            }
        held.lock();
        m_clients.erase(client);
    }

    // What the client is to get for these bytes. `begun` keeps a message that is not whole yet.
    std::string handle(std::string_view bytes, std::string& begun) {
        const std::lock_guard hold(m_mutex);
        m_traffic += bytes;
        begun += bytes;
        if (!m_rewrite) return std::exchange(begun, {});
        std::string due;
        while (begun.size() >= 4 && begun.size() - 4 >= readUint32BE(begun.data())) {
            const size_t size = 4 + readUint32BE(begun.data());
            due += m_rewrite(begun.substr(0, size));
            begun.erase(0, size);
        }
        return due;
    }

    // Returns false when the client or the server has hung up, or the relay is ending.
    bool passOn(int client, int server, std::string& begun) {
        pollfd ends[] = {{client, POLLIN, 0}, {server, POLLIN, 0}, {m_listener, 0, 0}};
        if (poll(ends, 3, -1) < 0) return true;
        if (ends[2].revents) return false;
        char buffer[65536];
        if (ends[0].revents) {
            const ssize_t size = recv(client, buffer, sizeof buffer, 0);
            return size > 0 &&
                   send(server, buffer, static_cast<size_t>(size), MSG_NOSIGNAL) == size;
        }
        const ssize_t size = recv(server, buffer, sizeof buffer, 0);
        if (size <= 0) return false;
        const std::string due = handle({buffer, static_cast<size_t>(size)}, begun);
        std::string_view bytes = std::string_view(due).substr(0, m_left);
        m_left -= bytes.size();
        while (!bytes.empty()) {
            const std::string_view piece = bytes.substr(0, m_pieceSize);
            if (send(client, piece.data(), piece.size(), MSG_NOSIGNAL) < 0) return false;
            bytes.remove_prefix(piece.size());
        }
        return true;
    }

    const sockaddr_in m_server;
    const std::string m_table;
    const Descriptor m_listener;
    std::atomic<size_t> m_pieceSize{SIZE_MAX};
    std::atomic<size_t> m_left{SIZE_MAX};
    std::mutex m_mutex;
    std::string m_traffic;
    Rewrite m_rewrite;
    std::set<int> m_clients;
    std::thread m_thread;
};

}  // namespace zorv
