// For tests: a directory server that sends what a script says, whether that is valid or not.
#pragma once

#include <arpa/inet.h>
#include <ldap.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "base/system/test_peer.h"

namespace zorv {

// Encoders for LDAP messages.
namespace ber {

inline std::string item(unsigned tag, const std::string& content) {
    std::string size;
    for (size_t rest = content.size(); rest > 0; rest >>= 8)
        size.insert(size.begin(), static_cast<char>(rest));
    if (content.size() < 128)
        size = std::string(1, static_cast<char>(content.size()));
    else
        size.insert(size.begin(), static_cast<char>(0x80 | size.size()));
    return static_cast<char>(tag) + size + content;
}

inline std::string text(const std::string& text) { return item(LBER_OCTETSTRING, text); }

inline std::string message(char id, const std::string& operation) {
    return item(LBER_SEQUENCE, item(LBER_INTEGER, {id}) + operation);
}

struct Attribute {
    std::string name;
    std::vector<std::string> values;
};

inline std::string entry(char id, const std::string& dn, const std::vector<Attribute>& attributes) {
    std::string list;
    for (const Attribute& attribute : attributes) {
        std::string values;
        for (const std::string& value : attribute.values) values += text(value);
        list += item(LBER_SEQUENCE, text(attribute.name) + item(LBER_SET, values));
    }
    return message(id, item(LDAP_RES_SEARCH_ENTRY, text(dn) + item(LBER_SEQUENCE, list)));
}

inline std::string result(char id, unsigned type, char code, const std::string& more = {}) {
    return message(id, item(type, item(LBER_ENUMERATED, {code}) + text("") + text("") + more));
}

inline std::string searchDone(char id, char code = LDAP_SUCCESS) {
    return result(id, LDAP_RES_SEARCH_RESULT, code);
}

}  // namespace ber

// Listens on TCP and UDP, and serves one client at a time.
class ScriptedDirectory final {
public:
    struct Reply {
        // The bytes to send, piece by piece. Over UDP each piece is one datagram.
        std::vector<std::string> pieces;
        bool hangUp = false;
        // Whether the pieces are sent again and again until the client hangs up.
        bool isEndless = false;
    };
    // Gets a request and its message id, and returns the reply. Runs on the server's thread.
    using Script = std::function<Reply(std::string_view request, char id)>;

    explicit ScriptedDirectory(Script script, const std::string& address = "127.0.0.1",
                               uint16_t port = LDAP_PORT)
        : m_script(std::move(script)),
          m_tcp(listenAt(address, port, SOCK_STREAM)),
          m_udp(listenAt(address, port, SOCK_DGRAM)),
          m_streams([this] { serveStreams(); }),
          m_datagrams([this] { serveDatagrams(); }) {}
    ScriptedDirectory(const ScriptedDirectory&) = delete;
    ScriptedDirectory& operator=(const ScriptedDirectory&) = delete;
    ~ScriptedDirectory() {
        // Clients have closed by now.
        for (const int socket : {int{m_tcp}, int{m_udp}}) shutdown(socket, SHUT_RDWR);
        m_streams.join();
        m_datagrams.join();
    }

    int connections() const { return m_connections; }

private:
    // Removes the first request from `received` and returns it; empty while it is incomplete.
    static std::string takeRequest(std::string& received) {
        const std::string_view bytes = received;
        if (bytes.size() < 6) return {};
        size_t begin = 2;
        size_t size = static_cast<uint8_t>(bytes[1]);
        if (size >= 0x80) {
            begin += size & 0x7f;
            size = 0;
            for (size_t i = 2; i < begin; ++i) size = size << 8 | static_cast<uint8_t>(bytes[i]);
        }
        if (bytes.size() < begin + size) return {};
        const std::string request = received.substr(begin, size);
        received.erase(0, begin + size);
        return request;
    }

    Reply replyTo(std::string_view request) {
        const char id = request[2];
        const auto operation = static_cast<uint8_t>(request[3]);
        if (operation == LDAP_REQ_ABANDON || operation == LDAP_REQ_UNBIND) return {};
        return m_script(request, id);
    }

    void serveStreams() {
        for (;;) {
            const Descriptor client(accept(m_tcp, nullptr, nullptr));
            if (client < 0) return;
            ++m_connections;
            const int on = 1;
            setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            char buffer[4096];
            std::string received;
            ssize_t size;
            bool hungUp = false;
            while (!hungUp && (size = recv(client, buffer, sizeof buffer, 0)) > 0) {
                received.append(buffer, static_cast<size_t>(size));
                std::string request;
                while (!hungUp && !(request = takeRequest(received)).empty()) {
                    const Reply reply = replyTo(request);
                    bool goesOn;
                    do {
                        goesOn = reply.isEndless;
                        for (const std::string& piece : reply.pieces)
                            goesOn &= send(client, piece.data(), piece.size(), MSG_NOSIGNAL) > 0;
                    } while (goesOn);
                    hungUp = reply.hangUp;
                }
            }
        }
    }

    void serveDatagrams() {
        char buffer[4096];
        sockaddr_in client{};
        auto* address = reinterpret_cast<sockaddr*>(&client);
        for (;;) {
            socklen_t size = sizeof client;
            const ssize_t received = recvfrom(m_udp, buffer, sizeof buffer, 0, address, &size);
            if (received <= 0) return;
            std::string request(buffer, static_cast<size_t>(received));
            for (const std::string& datagram : replyTo(takeRequest(request)).pieces)
                sendto(m_udp, datagram.data(), datagram.size(), 0, address, size);
        }
    }

    const Script m_script;
    const Descriptor m_tcp;
    const Descriptor m_udp;
    std::atomic<int> m_connections{0};
    std::thread m_streams;
    std::thread m_datagrams;
};

}  // namespace zorv
