// For tests: DNS servers on loopback addresses of this host, scripted ones and real ones.
#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/dns/looker.h"
#include "base/dns/message.h"
#include "base/foundation/exception.h"
#include "base/system/netbuf.h"
#include "base/system/spawn.h"
#include "base/system/test_peer.h"
#include "safe/wait.h"

namespace zorv {

enum class TestSection : size_t { answer = 6, authority = 8, additional = 10 };

// Builds a reply to `question`, record by record.
class TestReply final {
public:
    explicit TestReply(std::string_view question, int responseCode = 0, bool truncated = false)
        : m_bytes(question, NetBuf::ByteOrder::big) {
        m_bytes.putUint16At(static_cast<uint16_t>(0x8180 | (truncated ? 0x200 : 0) | responseCode),
                            2);
        m_bytes.setCursor(m_bytes.length());
    }

    TestReply& add(std::string_view name, DnsType type, std::string_view data,
                   TestSection section = TestSection::answer) {
        m_bytes.putDNSName(name);
        m_bytes.putUint16(static_cast<uint16_t>(type));
        m_bytes.putUint16(1);
        m_bytes.putUint32(300);
        m_bytes.putUint16(static_cast<uint16_t>(data.size()));
        m_bytes.putBytes(data);
        const auto count = static_cast<size_t>(section);
        m_bytes.putUint16At(static_cast<uint16_t>(m_bytes.getUint16At(count) + 1), count);
        return *this;
    }
    TestReply& addAddress(std::string_view name, const std::string& address,
                          TestSection section = TestSection::answer) {
        const in_addr_t bytes = inet_addr(address.c_str());
        return add(name, DnsType::A, {reinterpret_cast<const char*>(&bytes), sizeof bytes},
                   section);
    }
    TestReply& addAlias(std::string_view name, std::string_view target) {
        return add(name, DnsType::CNAME, encodedName(target));
    }
    TestReply& addService(std::string_view name, std::string_view target, uint16_t port) {
        NetBuf data;
        data.setByteOrder(NetBuf::ByteOrder::big);
        for (const uint16_t number : {uint16_t{0}, uint16_t{100}, port}) data.putUint16(number);
        data.putBytes(encodedName(target));
        return add(name, DnsType::SRV, data.data());
    }

    std::string bytes() const { return std::string(m_bytes.data()); }

    static std::string nameAsked(std::string_view question) {
        size_t offset = 12;
        return GetDnsName(question, offset);
    }
    static std::string encodedName(std::string_view name) {
        NetBuf encoded;
        encoded.putDNSName(name);
        return std::string(encoded.data());
    }

private:
    NetBuf m_bytes;
};

// A DNS server on port 53 of one address, which answers what a script says.
class ScriptedServer final {
public:
    // Returns the messages to send, in order. Runs on the server's thread.
    using Script = std::function<std::vector<std::string>(std::string_view question, DnsTransport)>;

    ScriptedServer(const std::string& address, Script script)
        : m_script(std::move(script)),
          m_udp(listenAt(address, 53, SOCK_DGRAM)),
          m_tcp(listenAt(address, 53, SOCK_STREAM)) {
        if (pipe(m_stop.data()) != 0) throwSystemError("ScriptedServer");
        m_thread = std::thread([this] { serve(); });
    }
    ScriptedServer(const ScriptedServer&) = delete;
    ScriptedServer& operator=(const ScriptedServer&) = delete;
    ~ScriptedServer() {
        close(m_stop[1]);
        m_thread.join();
        close(m_stop[0]);
    }

    unsigned questions() const { return m_questions; }

private:
    std::vector<std::string> answersTo(std::string_view question, DnsTransport transport) {
        ++m_questions;
        return m_script(question, transport);
    }

    void serve() {
        for (;;) {
            std::array<pollfd, 3> ready{
                {{m_stop[0], POLLIN, 0}, {m_udp, POLLIN, 0}, {m_tcp, POLLIN, 0}}};
            if (poll(ready.data(), ready.size(), -1) < 0) continue;
            if (ready[0].revents) return;
            if (ready[1].revents) serveDatagram();
            if (ready[2].revents) serveConnection();
        }
    }

    void serveDatagram() {
        char buffer[512];
        sockaddr_in client{};
        socklen_t size = sizeof client;
        auto* address = reinterpret_cast<sockaddr*>(&client);
        const ssize_t received = recvfrom(m_udp, buffer, sizeof buffer, 0, address, &size);
        if (received < 0) return;
        for (const std::string& answer :
             answersTo({buffer, static_cast<size_t>(received)}, DnsTransport::udp))
            sendto(m_udp, answer.data(), answer.size(), 0, address, size);
    }

    // Serves one TCP client until it hangs up.
    void serveConnection() {
        const int client = accept(m_tcp, nullptr, nullptr);
        char buffer[514];
        ssize_t received;
        while ((received = recv(client, buffer, sizeof buffer, 0)) > 2) {
            for (const std::string& answer :
                 answersTo({buffer + 2, static_cast<size_t>(received) - 2}, DnsTransport::tcp)) {
                const uint16_t length = htons(static_cast<uint16_t>(answer.size()));
                std::string message(reinterpret_cast<const char*>(&length), sizeof length);
                message += answer;
                send(client, message.data(), message.size(), MSG_NOSIGNAL);
            }
        }
        close(client);
    }

    const Script m_script;
    const Descriptor m_udp;
    const Descriptor m_tcp;
    std::array<int, 2> m_stop{};
    std::atomic<unsigned> m_questions{0};
    std::thread m_thread;
};

}  // namespace zorv
