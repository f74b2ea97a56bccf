#include "base/dns/lookup.h"

#include <gmock/gmock.h>

#include "base/dns/resolv_conf.h"
#include "base/dns/servers.h"
#include "base/dns/test_name_server.h"
#include "base/dns/test_server.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Answers = std::vector<std::string>;

// The name, its aliases and addresses, in one line; empty when there is no such host.
std::string show(const HostentPtr& host) {
    if (!host) return "";
    return host->name + " " + joinStrings(host->aliases, ",") + " " +
           joinStrings(host->addresses, ",");
}

std::string byName(std::string_view key) {
    return show(IntegratedLookup(key, LookupBy::name, RouteCheck::no));
}
std::string byAddress(std::string_view key) {
    return show(IntegratedLookup(key, LookupBy::address, RouteCheck::no));
}

void write(const char* path, const std::string& text) { std::ofstream(path) << text; }

class Lookup : public testing::Test {
protected:
    void SetUp() override {
        sethostname("me.test", 7);
        write("/etc/hosts", "");
        Props().loadText("dns.servers: 127.0.0.2\n");
        flushDnsServers();
    }

    // Knows host.x and host.y, nothing else, and names without a dot it doesn't handle.
    static Answers answer(std::string_view question, DnsTransport) {
        const std::string name = TestReply::nameAsked(question);
        if (name == "host.x") return {TestReply(question).addAddress(name, "10.0.0.1").bytes()};
        if (name == "host.y") return {TestReply(question).addAddress(name, "10.0.0.2").bytes()};
        const bool handled = name.find('.') != name.npos;
        return {TestReply(question, handled ? NSLooker::NO_SUCH_NAME : NSLooker::SERVER_FAILURE)
                    .bytes()};
    }
};

TEST_F(Lookup, ReadsTheHostsFileFirst) {
    write("/etc/hosts",
          "# 10.0.0.9 host1\n  # indented\n10.0.0.8\n"
          "fd00::5 host1\n"
          "10.0.0.5  Host1.Example.COM host1\tnick # test\n"
          "10.0.0.6 host1");
    const std::string found = "Host1.Example.COM host1,nick 10.0.0.5";
    for (const char* key : {"HOST1", "host1.example.com", "nick"}) EXPECT_EQ(byName(key), found);
    EXPECT_EQ(byAddress("10.0.0.5"), found);
    EXPECT_EQ(byAddress("10.0.0.6"), "host1  10.0.0.6");

    const ScriptedServer server("127.0.0.2", answer);
    EXPECT_EQ(byName("10.0.0.8"), "10.0.0.8  10.0.0.8");
    EXPECT_EQ(byName("test.z"), "");
    Props().loadText("dns.check.etc.hosts: no\n");
    EXPECT_THROW(byName("nick"), TryAgainException);
    Props().loadText("dns.check.etc.hosts: yes\n");
}

TEST_F(Lookup, TriesTheSearchDomains) {
    const ScriptedServer server("127.0.0.2", answer);
    write("/etc/resolv.conf", "search w y x\n");
    EXPECT_EQ(byName("host"), "host.y  10.0.0.2");
    flushDnsServers();
    write("/etc/resolv.conf", "search w y\ndomain x\n");
    EXPECT_EQ(byName("host"), "host.x  10.0.0.1");
    flushDnsServers();
    Props().loadText("dns.search: y\n");
    EXPECT_EQ(byName("host"), "host.y  10.0.0.2");
    const unsigned asked = server.questions();
    EXPECT_EQ(byName("host"), "host.y  10.0.0.2");
    EXPECT_EQ(server.questions(), asked);
    // A name with a dot at its end is complete.
    EXPECT_THROW(byName("host."), TryAgainException);
    EXPECT_EQ(show(searchDomainLookup("host.x", false, RouteCheck::no)), "host.x  10.0.0.1");
    EXPECT_EQ(canonicalHostName("HOST"), "host.y");
    Props().loadText("dns.search:\n");
}

TEST_F(Lookup, KnowsItsOwnNamesWithoutDns) {
    outputOf(
        "ip link add cable type veth peer name end && ip address add 10.7.0.1/24 dev cable &&"
        "ip link set cable up && ip link set end up");
    // Nobody listens at 127.0.0.2.
    EXPECT_EQ(byName("LocalHost"), "localhost  127.0.0.1");
    EXPECT_EQ(byAddress("127.0.0.1"), "localhost  127.0.0.1");
    EXPECT_EQ(byName("ME"), "me  10.7.0.1");
    EXPECT_EQ(byAddress("10.7.0.1"), "me  10.7.0.1");
    EXPECT_THROW(byName("other"), DNSUnavailableException);
    EXPECT_THROW(byAddress("10.7.0.2"), DNSUnavailableException);
}

TEST(ResolvConf, GivesServersAndDomains) {
    write(
        "/etc/resolv.conf",
        "nameserver 10.0.0.1 # primary\n NameServer\t10.0.0.2\r\nnameserver\n;nameserver 10.0.0.3\n"
        "domain one\nsearch a b ; c\nDomain two # ours\noptions ndots:1");
    EXPECT_THAT(GenericDNSConfig::readConfig(), ElementsAre("10.0.0.1", "10.0.0.2"));
    EXPECT_EQ(readResolvDomainSearch().domain, "two");
    EXPECT_EQ(readResolvDomainSearch().search, "a b");
    std::filesystem::remove("/etc/resolv.conf");
    EXPECT_THAT(GenericDNSConfig::readConfig(), IsEmpty());
    EXPECT_EQ(readResolvDomainSearch().domain, "");
}

}  // namespace
}  // namespace zorv
