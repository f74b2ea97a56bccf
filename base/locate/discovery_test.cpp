#include "base/locate/discovery.h"

#include <gmock/gmock.h>

#include <map>
#include <optional>

#include "base/dns/servers.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_server.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/locate/kdc_locator.h"
#include "base/locate/network_state.h"
#include "base/locate/sites.h"
#include "base/locate/slots.h"
#include "base/locate/test_controllers.h"
#include "base/locate/thread_context.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t CATALOG = DS_LDAP | DS_KDC | DS_WRITABLE | DS_GC;

// A forest with the sites Here, Near and Far, in each of which there may be a controller. "dead" is
// in DNS, but not on the network.
class DiscoveryTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.53\n";
        std::ofstream("/etc/hosts") << "127.0.1.1 here\n127.0.1.2 near\n127.0.1.3 far\n"
                                       "127.0.1.4 dead\n127.0.1.5 catalog\n"
                                       "127.0.1.3 former-name-of-far\n";
        Props().loadText(
            "dns.sweep.pattern: u1\ndc.penalty.time: 0\ndc.fast.sweep.pattern: 5\n"
            "dc.deep.sweep.pattern: 5\n");
        saveSetting("domain", "corp.test", SettingAccess::open);
    }
    DiscoveryTest() { flushDnsServers(); }
    ~DiscoveryTest() override {
        networkState().flush();
        networkState().setSiteMapEntry("corp.test", {});
        for (const char* setting : {"dc.corp.test", "site", "nextclosestsite"})
            saveSetting(setting, "", SettingAccess::open);
    }

    std::vector<std::string> answer(std::string_view question) const {
        const std::string name = TestReply::nameAsked(question);
        const auto found = services.find(name);
        if (found == services.end()) return {TestReply(question, 3).bytes()};
        TestReply reply(question);
        for (const std::string& target : found->second) reply.addService(name, target, 389);
        return {reply.bytes()};
    }

    static std::string search(GetDCFlags flags = GETDC_FLAGS_IGNORE_KSET,
                              ServiceType service = ServiceType::ldap) {
        return serverListToString(getDCsForDomain("Corp.Test", service, flags));
    }

    std::map<std::string, std::vector<std::string>> services{
        {"_ldap._tcp.corp.test", {"dead", "far", "near", "here"}},
        {"_ldap._tcp.Here._sites.corp.test", {"dead", "here"}},
        {"_ldap._tcp.Near._sites.corp.test", {"near"}},
    };
    ScriptedServer dns{
        "127.0.0.53", [this](std::string_view question, DnsTransport) { return answer(question); }};
    const PingAnswer usual{.flags = CATALOG, .nextClosestSite = "Near"};
    const TestController far{"127.0.1.3", usual};
};

TEST_F(DiscoveryTest, PrefersTheNearestSite) {
    {
        const TestController near("127.0.1.2", usual);
        {
            const TestController here("127.0.1.1", usual);
            EXPECT_EQ(search(), "here");
            EXPECT_EQ(getPreferredSite("corp.test"), "Here");
            EXPECT_EQ(getSiteOfDomain("corp.test"), "Here");
            EXPECT_EQ(getNextClosestSite("corp.test", false), "Near");
            EXPECT_EQ(loadSetting("site"), "Here");
            EXPECT_EQ(search(GETDC_FLAGS_GET_ALL | GETDC_FLAGS_IGNORE_KSET), "here");
            EXPECT_EQ(search(GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE), "here, near, far");
        }
        networkState().flush();
        EXPECT_EQ(search(), "near");
    }
    networkState().flush();
    EXPECT_EQ(search(), "far");
}

TEST_F(DiscoveryTest, FollowsTheHostToItsSite) {
    const TestController here("127.0.1.1", usual);
    EXPECT_EQ(search(), "here");
    // The host gets another address.
    networkState().flush();
    PingAnswer moved = usual;
    moved.clientSite = "Near";
    moved.nextClosestSite = "Here";
    const TestController near("127.0.1.2", moved);
    services.erase("_ldap._tcp.Here._sites.corp.test");
    EXPECT_EQ(search(), "near");
    EXPECT_EQ(search(), "near");
    EXPECT_EQ(loadSetting("site"), "Near");
    EXPECT_EQ(loadSetting("nextclosestsite"), "Here");
}

TEST_F(DiscoveryTest, StartsWithWhoServedLast) {
    const PingAnswer reader{.flags = DS_LDAP | DS_KDC};
    std::optional<TestController> here(std::in_place, "127.0.1.1", reader);
    EXPECT_EQ(search(), "here");
    EXPECT_EQ(search(GETDC_FLAGS_WRITABLE), "far");
    EXPECT_EQ(loadSetting("dc.corp.test"),
              "LDAP:far,far\nGC:far,far\nKDC:far,far\nKPASSWD:far,far\nSMB:here,far\nNTP:,\n");
    EXPECT_EQ(loadSetting("domaincontroller"), "far");

    // Without a question to DNS.
    networkState().flush();
    const unsigned questions = dns.questions();
    EXPECT_EQ(search(GETDC_FLAGS_NONE), "far");
    EXPECT_EQ(search(GETDC_FLAGS_NONE, ServiceType::smb), "here");
    EXPECT_EQ(dns.questions(), questions);
    // Unless it can't serve any more.
    here.reset();
    reportFailure("here");
    EXPECT_EQ(search(GETDC_FLAGS_NONE, ServiceType::smb), "far");
    Props().loadText("dns.block: F*\n");
    EXPECT_EQ(search(GETDC_FLAGS_NONE), "");
    Props().deleteProperty("dns.block");
}

TEST_F(DiscoveryTest, WaitsForTheFavoriteWhenThereIsNobodyElse) {
    Props().loadText("dc.deep.sweep.pattern: 0.2 0.2 20\n");
    PingAnswer slow = usual;
    slow.lost = 3;
    const TestController here("127.0.1.1", slow);
    services = {{"_ldap._tcp.corp.test", {"far"}}};
    saveSetting("dc.corp.test", "here", SettingAccess::open);
    EXPECT_EQ(search(GETDC_FLAGS_NONE), "far");
    EXPECT_EQ(here.pings(), 1);
    services.clear();
    networkState().flush();
    saveSetting("dc.corp.test", "here", SettingAccess::open);
    EXPECT_EQ(search(GETDC_FLAGS_NONE), "here");

    // Nor when DNS can't say whether there is.
    networkState().flush();
    const TestController near("127.0.1.2", slow);
    saveSetting("dc.corp.test", "near", SettingAccess::open);
    Props().loadText("dns.servers: 127.0.0.99\n");
    flushDnsServers();
    EXPECT_EQ(search(GETDC_FLAGS_NONE), "near");
    Props().deleteProperty("dns.servers");
    Props().loadText("dc.deep.sweep.pattern: 5\n");
}

TEST_F(DiscoveryTest, LetsAThreadChooseWhoGivesItsTickets) {
    const TestController near("127.0.1.2", {.flags = DS_LDAP | DS_KDC});
    services["_kerberos._tcp.corp.test"] = {"near", "far"};
    const auto kdc = [] {
        const std::vector<KdcServer> servers = locateKdc("CORP.TEST", KdcService::kdc);
        return servers.empty() ? "" : servers.front().host;
    };
    // Their addresses, so that Kerberos needs no DNS.
    EXPECT_EQ(kdc(), "127.0.1.2");
    setForcedKdc("Corp.Test", "Far");
    EXPECT_EQ(kdc(), "127.0.1.3");
    setForcedKdc("corp.test", "dead");
    EXPECT_EQ(kdc(), "127.0.1.2");
    setForcedKdc("corp.test", "near");
    getCacheAccess().locatorMode = true;
    EXPECT_EQ(kdc(), "127.0.1.3");
    getCacheAccess() = {};
}

TEST_F(DiscoveryTest, FindsCatalogsThatDnsDoesNotKnow) {
    const TestController catalog("127.0.1.5", usual);
    EXPECT_EQ(search(GETDC_FLAGS_NONE, ServiceType::gc), "");
    catalogsFromConfigurationSlot().fill(
        [](const std::string&, const std::string&) -> std::vector<std::string> {
            throw LDAPException("down");
        });
    EXPECT_THROW(search(GETDC_FLAGS_NONE, ServiceType::gc), LDAPException);
    catalogsFromConfigurationSlot().fill([](const std::string& domain, const std::string&) {
        return std::vector<std::string>{"DEAD", domain == "corp.test" ? "Catalog" : ""};
    });
    saveSetting("forest", "corp.test", SettingAccess::open);
    EXPECT_EQ(search(GETDC_FLAGS_NONE, ServiceType::gc), "catalog");
    EXPECT_EQ(loadSetting("globalcatalog"), "catalog");
    catalogsFromConfigurationSlot().fill({});
}

TEST_F(DiscoveryTest, ListsWithoutAsking) {
    const TestController here("127.0.1.1", usual);
    EXPECT_EQ(search(GETDC_FLAGS_NO_LIVE_TEST | GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE |
                     GETDC_FLAGS_IGNORE_KSET),
              "dead, here, near, far");
    EXPECT_THAT(networkState().copyDomainMap(), IsEmpty());
}

TEST_F(DiscoveryTest, TellsNobodyFromNobodyKnows) {
    services.clear();
    EXPECT_EQ(search(), "");
    EXPECT_TRUE(networkState().copyDomainMap().at("corp.test").dead);
    EXPECT_EQ(getDCForDomain("", ServiceType::ldap, GETDC_FLAGS_NONE, "old"), "old");

    isMitRealmSlot().fill([](const std::string& domain) { return domain == "corp.test"; });
    EXPECT_THROW(search(), BaseException);
    isMitRealmSlot().fill({});

    Props().loadText("dns.servers: 127.0.0.99\n");
    flushDnsServers();
    EXPECT_THROW(search(), DNSUnavailableException);
    Props().deleteProperty("dns.servers");
}

TEST_F(DiscoveryTest, WaitsOnlyForTheServicesThatAreNeeded) {
    const TestController here("127.0.1.1", {.flags = CATALOG | DS_TIME_SERVER});
    const Descriptor silentTimeServer = listenAt("127.0.1.1", 123, SOCK_DGRAM);
    services = {{"_ldap._tcp.corp.test", {"here"}}};
    const Deadline deadline = Deadline::after(std::chrono::seconds(8));
    EXPECT_EQ(serverListToString(
                  getDCsForDomain("corp.test", ServiceType::ldap, GETDC_FLAGS_NONE, deadline)),
              "here");
    EXPECT_FALSE(deadline.hasPassed());

    // That it is known by now doesn't make it a time server.
    Props().setProperty("quorad.tcp.connect.timeout", "1");
    EXPECT_EQ(search(GETDC_FLAGS_NONE, ServiceType::ntp), "");
    Props().deleteProperty("quorad.tcp.connect.timeout");
}

TEST_F(DiscoveryTest, ProbesAServerOnceAlthoughSeveralListsHaveIt) {
    // The search also asks for the next closest site, which "here" doesn't tell.
    const TestController here("127.0.1.1", {.flags = CATALOG}, ServiceType::smb);
    services = {{"_ldap._tcp.corp.test", {"here", "far"}},
                {"_ldap._tcp.Here._sites.corp.test", {"here"}}};
    saveSetting("dc.corp.test", "here", SettingAccess::open);
    saveSetting("site", "Here", SettingAccess::open);
    EXPECT_EQ(search(GETDC_FLAGS_DONT_READ_CACHE, ServiceType::smb), "far");
    EXPECT_EQ(here.pings(), 1);
}

TEST_F(DiscoveryTest, AsksAgainForAKdcWhenAllAreTakenForDead) {
    services = {{"_kerberos._tcp.corp.test", {"far"}}};
    ASSERT_EQ(locateKdc("CORP.TEST", KdcService::kdc).size(), 1u);
    reportFailure("far");
    EXPECT_EQ(locateKdc("CORP.TEST", KdcService::kdc).size(), 1u);
}

TEST_F(DiscoveryTest, BelievesTheTimeOfTheOnlyController) {
    saveSetting("dc.corp.test", "far", SettingAccess::open);
    const auto isBelieved = [&](std::vector<std::string> known, const char* domain = "corp.test") {
        services = {{"_kerberos._tcp." + std::string(domain), std::move(known)}};
        flushDnsServers();
        EXPECT_THAT(getOtherDC(domain, ServiceType::kdc, {"far"}), IsEmpty());
        return isTimeWanted();
    };
    EXPECT_FALSE(isBelieved({"far", "dead"})) << "the other one is only down";
    EXPECT_FALSE(isBelieved({"far"}, "other.test"));
    EXPECT_TRUE(isBelieved({"far"}));
    services = {{"_kerberos._tcp.Here._sites.corp.test", {"far"}}};
    saveSetting("site", "Here", SettingAccess::open);
    flushDnsServers();
    getOtherDC("corp.test", ServiceType::kdc, {"far"});
    EXPECT_FALSE(isTimeWanted()) << "other sites may have others";
    services = {{"_kerberos._tcp.corp.test", {"far", "former-name-of-far"}}};
    flushDnsServers();
    getDCInfo("far", Sniff::ifNeeded);
    EXPECT_THAT(getOtherDC("corp.test", ServiceType::kdc, {"far"}), IsEmpty());
}

}  // namespace
}  // namespace zorv
