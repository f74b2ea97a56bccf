// For tests: real DNS servers on loopback addresses, and trouble on the way to them.
#pragma once

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <thread>

#include "base/dns/looker.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/exception.h"

namespace zorv {

// A bind9 with the zones example.test and 10.in-addr.arpa.
class NameServer final {
public:
    explicit NameServer(const std::string& address) : m_folder("/tmp/named." + address) {
        // named serves only addresses that an interface has.
        outputOf("ip address replace " + address + "/32 dev lo");
        std::filesystem::create_directories(m_folder);
        std::ofstream(m_folder + "/named.conf")
            << "options { directory \"" << m_folder << "\"; pid-file none; listen-on { " << address
            << "; }; listen-on-v6 { none; }; recursion no; dnssec-validation no;"
               " session-keyfile none; };\ncontrols {};\n"
               "zone \"example.test\" { type primary; file \"forward\"; };\n"
               "zone \"10.in-addr.arpa\" { type primary; file \"reverse\"; };\n";
        const std::string head =
            "$TTL 300\n@ SOA ns.example.test. root.example.test. 1 3600 600 86400 300\n"
            "@ NS ns.example.test.\n";
        std::ofstream forward(m_folder + "/forward");
        forward << head << "ns A " << address
                << "\n"
                   "one A 10.0.0.1\n"
                   "three A 10.0.0.1\nthree A 10.0.0.2\nthree A 10.0.0.3\n"
                   "alias CNAME other\nother CNAME three\n"
                   "dangling CNAME nowhere\n"
                   "v6only AAAA fd00::1\n"
                   "_ldap._tcp SRV 0 100 389 one\n_ldap._tcp SRV 10 50 390 three\n"
                   "sites.three TXT text\n"
                   "directory A 127.0.0.4\n";
        for (int i = 0; i < 60; ++i)
            forward << "_many._tcp SRV 0 100 " << 1000 + i << " server-with-a-long-name-" << i
                    << "\n"
                    << "server-with-a-long-name-" << i << " A 10.1.0." << i << "\n"
                    << "many A 10.1.0." << i << "\n";
        std::ofstream(m_folder + "/reverse") << head << "1.0.0 PTR one.example.test.\n"
                                             << "2.0.0 PTR Three.Example.test.\n";
        forward.close();
        m_daemon.emplace(std::vector<std::string>{"/usr/sbin/named", "-f", "-n", "1", "-c",
                                                  m_folder + "/named.conf"});
        NSLooker looker(address, std::chrono::seconds(1), DnsTransport::tcp);
        for (int i = 0; i < 500; ++i) {
            try {
                if (looker.lookup("one.example.test", false)) return;
            } catch (const ZORVException&) {
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
        throw SystemException("named doesn't start");
    }
    NameServer(const NameServer&) = delete;
    NameServer& operator=(const NameServer&) = delete;
    ~NameServer() {
        m_daemon.reset();
        std::filesystem::remove_all(m_folder);
    }

    // Makes the server hang, as an overloaded one does.
    void hang() { m_daemon->signal(SIGSTOP); }
    void proceed() { m_daemon->signal(SIGCONT); }

private:
    const std::string m_folder;
    std::optional<TestDaemon> m_daemon;
};

// A packet filter rule that holds as long as this object lives.
class PacketFilter final {
public:
    explicit PacketFilter(const std::string& rule) {
        outputOf("nft 'table ip trouble { chain in { type filter hook input priority 0; " + rule +
                 "; }; }'");
    }
    PacketFilter(const PacketFilter&) = delete;
    PacketFilter& operator=(const PacketFilter&) = delete;
    ~PacketFilter() { outputOf("nft delete table ip trouble"); }
};

}  // namespace zorv
