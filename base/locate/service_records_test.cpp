#include "base/locate/service_records.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/dns/test_server.h"
#include "base/foundation/properties.h"

namespace zorv {
namespace {

std::string textOf(const std::optional<ServerList>& servers) {
    if (!servers) return "none";
    std::string text;
    for (const ServerEntry& server : *servers) text += hostPortString(server) + " ";
    return text;
}

class ServiceRecords : public testing::Test {
protected:
    static void SetUpTestSuite() {
        std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.53\n";
        std::ofstream("/etc/hosts") << "10.0.0.1 dc1.corp.test dc1\n";
    }

    const ScriptedServer dns{
        "127.0.0.53", [](std::string_view question, DnsTransport) {
            const std::string name = TestReply::nameAsked(question);
            TestReply reply(question, name.ends_with("corp.test") ? 0 : 3);
            if (name == "_ldap._tcp.corp.test" || name == "_gc._tcp.Here._sites.corp.test")
                reply.addService(name, "DC2.corp.test", 1000)
                    .addService(name, "dc3.corp.test", 1001);
            return std::vector{reply.bytes()};
        }};
};

TEST_F(ServiceRecords, ComeFromDns) {
    EXPECT_EQ(textOf(PropLookup(ServiceType::ldap, "corp.test")),
              "dc2.corp.test:1000 dc3.corp.test:1001 ");
    EXPECT_EQ(textOf(PropLookup(ServiceType::smb, "corp.test")),
              "dc2.corp.test:445 dc3.corp.test:445 ");
    EXPECT_EQ(textOf(PropLookup(ServiceType::gc, "corp.test", "Here")),
              "dc2.corp.test:1000 dc3.corp.test:1001 ");
    EXPECT_EQ(textOf(PropLookup(ServiceType::gc, "corp.test", "There")), "none");
    EXPECT_EQ(textOf(PropLookup(ServiceType::ldap, "other.test")), "none");
    Props().loadText("dns.block: dc2* \n");
    EXPECT_EQ(textOf(PropLookup(ServiceType::ldap, "corp.test")), "dc3.corp.test:1001 ");
    Props().loadText("dns.block: dc*\n");
    EXPECT_EQ(textOf(PropLookup(ServiceType::ldap, "corp.test")), "none");
}

TEST_F(ServiceRecords, ComeFromTheConfigurationFirst) {
    Props().loadText("dns.block: dc*\ndns.dc.corp.test: gone DC1\ndns.gc.corp.test: gone\n");
    const unsigned questions = dns.questions();
    EXPECT_EQ(textOf(PropLookup(ServiceType::ldap, "corp.test")), "dc1.corp.test:389 ");
    EXPECT_EQ(textOf(PropLookup(ServiceType::kdc, "Corp.Test", "Here")), "dc1.corp.test:88 ");
    EXPECT_EQ(textOf(PropLookup(ServiceType::kpasswd, "corp.test")), "dc1.corp.test:464 ");
    // Nobody else may be used, even when this one doesn't exist.
    EXPECT_EQ(textOf(PropLookup(ServiceType::gc, "corp.test")), "");
    EXPECT_LE(dns.questions(), questions + 2);
}

}  // namespace
}  // namespace zorv
