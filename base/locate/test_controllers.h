// For tests: domain controllers on loopback addresses.
#pragma once

#include <poll.h>

#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "base/ldap/test_directory.h"
#include "base/locate/services.h"
#include "base/system/netbuf.h"

namespace zorv {

// What a test controller answers to the LDAP ping.
struct PingAnswer {
    uint32_t flags = DS_LDAP | DS_KDC | DS_WRITABLE;
    std::string site = "Here";
    std::string clientSite = "Here";
    std::string nextClosestSite{};
    std::string domain = "corp.test";
    std::string forest = "corp.test";
    // How many pings are dropped before the first answer.
    int lost = 0;

    std::string message(char id) const {
        constexpr int SAM_LOGON_RESPONSE_EX = 23;
        NetBuf value;
        value.putUint32(SAM_LOGON_RESPONSE_EX);
        value.putUint32(flags);
        value.putBytes(std::string(16, 'g'));
        const std::string host = "dc." + domain;
        for (const std::string& name : {forest, domain, host, std::string("CORP"),
                                        std::string("DC"), std::string(), site, clientSite})
            value.putDNSName(name);
        if (!nextClosestSite.empty()) value.putDNSName(nextClosestSite);
        value.putUint32(5);
        value.putUint32(~0U);
        return ber::entry(id, "", {{"netlogon", {std::string(value.data())}}}) +
               ber::searchDone(id);
    }
};

// Answers the LDAP ping and accepts connections to its services, except those that are blocked.
class TestController final {
public:
    explicit TestController(const std::string& address, PingAnswer answer = {},
                            ServiceType blocked = ServiceType::ldap)
        : m_directory(
              [this, answer](std::string_view, char id) {
                  ScriptedDirectory::Reply reply;
                  if (++m_pings > answer.lost) reply.pieces.push_back(answer.message(id));
                  return reply;
              },
              address) {
        for (const ServiceType service :
             {ServiceType::gc, ServiceType::kdc, ServiceType::kpasswd, ServiceType::smb}) {
            if (service == blocked) continue;
            m_listeners.push_back(listenAt(address, serviceOf(service).port, SOCK_STREAM));
        }
        m_thread = std::thread([this] { greet(); });
    }
    TestController(const TestController&) = delete;
    TestController& operator=(const TestController&) = delete;
    ~TestController() {
        for (const Descriptor& listener : m_listeners) shutdown(listener, SHUT_RDWR);
        m_thread.join();
    }

    int pings() const { return m_pings; }

private:
    // Any answer is a sign of life.
    void greet() {
        std::vector<pollfd> events;
        for (const Descriptor& listener : m_listeners) events.push_back({listener, POLLIN, 0});
        for (;;) {
            poll(events.data(), events.size(), -1);
            for (const pollfd& event : events) {
                if (event.revents == 0) continue;
                const Descriptor client(accept(event.fd, nullptr, nullptr));
                if (client < 0) return;
                send(client, "hello", 5, MSG_NOSIGNAL);
            }
        }
    }

    std::atomic<int> m_pings{0};
    ScriptedDirectory m_directory;
    std::vector<Descriptor> m_listeners;
    std::thread m_thread;
};

}  // namespace zorv
