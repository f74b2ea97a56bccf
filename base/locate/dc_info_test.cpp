#include "base/locate/dc_info.h"

#include <gmock/gmock.h>

#include "base/dns/test_clock.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/locate/discovery.h"
#include "base/locate/network_state.h"
#include "base/locate/probes.h"
#include "base/locate/slots.h"
#include "base/locate/sniffing.h"
#include "base/locate/test_controllers.h"

namespace zorv {
namespace {

using std::chrono::seconds;

class DCInfoTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        std::ofstream("/etc/hosts") << "127.0.1.1 dc1.eu.corp.test\n127.0.1.2 dc2.eu.corp.test\n";
        Props().loadText("quorad.udp.timeout: 1\n");
    }
    ~DCInfoTest() override { networkState().flush(); }

    const TestController controller{"127.0.1.1"};
};

TEST_F(DCInfoTest, IsAskedForOnce) {
    EXPECT_EQ(getDCInfo("dc1.eu.corp.test", Sniff::never), nullptr);
    const DCInfoPtr dc = getDCInfo("DC1.eu.Corp.test", Sniff::ifNeeded);
    EXPECT_TRUE(dc->up);
    EXPECT_EQ(getDCInfo("dc1.eu.corp.test", Sniff::ifNeeded), dc);
    EXPECT_EQ(controller.pings(), 1);
    EXPECT_FALSE(getDCInfo("dc2.eu.corp.test", Sniff::ifNeeded)->up);
    EXPECT_EQ(HostPortNamesToIPAddrs("dc1.eu.corp.test:88 dc2.eu.corp.test:88 dc1.eu.corp.test"),
              "127.0.1.1:88 127.0.1.1");
    EXPECT_EQ(HostPortNamesToIPAddrs("dc1.eu.corp.test:88 10.1.1.1"),
              "dc1.eu.corp.test:88 10.1.1.1");
}

TEST_F(DCInfoTest, GrowsOldAndIsRenewed) {
    ShiftedClock clock;
    const DCInfoPtr dc = getDCInfo("dc1.eu.corp.test", Sniff::ifNeeded);
    EXPECT_EQ(internalGetDCInfo(dc->name), dc);
    clock.advance(seconds(3601));
    EXPECT_EQ(internalGetDCInfo(dc->name), nullptr);
    // A long-running program uses the old record until its queue has the new one.
    const auto queue = getTimeQueue("bg-MAIN", true);
    EXPECT_EQ(internalGetDCInfo(dc->name), dc);
    EXPECT_EQ(internalGetDCInfo(dc->name), dc);
    queue->runQueue(Deadline::after({}));
    EXPECT_EQ(controller.pings(), 2);
    EXPECT_NE(internalGetDCInfo(dc->name), dc);
}

TEST_F(DCInfoTest, KnowsRealmsThatHaveOnlyTickets) {
    // Neither has a directory to ask.
    const auto sniff = [] {
        return SniffDC("dc2.eu.corp.test", "EU.corp.test", std::chrono::milliseconds(100));
    };
    const std::vector<Descriptor> services = [] {
        std::vector<Descriptor> listeners;
        for (const uint16_t port : {88, 464})
            listeners.push_back(listenAt("127.0.1.2", port, SOCK_STREAM));
        return listeners;
    }();
    const auto isEu = [](const std::string& domain) { return domain == "eu.corp.test"; };
    const struct {
        Slot<bool(const std::string&)>& slot;
        const char* forest;
        const char* blocked;
    } cases[] = {{isMitRealmSlot(), "eu.corp.test", ""},
                 {isOutBoundTrustSlot(), "corp.test", " SMB"}};
    for (const auto& c : cases) {
        c.slot.fill(isEu);
        const DCInfoPtr dc = sniff();
        EXPECT_TRUE(dc->up);
        EXPECT_EQ(dc->address, "127.0.1.2");
        EXPECT_EQ(dc->domain, "eu.corp.test");
        EXPECT_EQ(dc->forest, c.forest);
        EXPECT_EQ(dc->nbDomain, "EU.CORP.TEST");
        EXPECT_EQ(dc->nbHost, "DC2");
        EXPECT_EQ(blockedServicesText(*dc), c.blocked);
        EXPECT_TRUE(CheckGoodService(ServiceType::kdc, *dc, false));
        EXPECT_FALSE(CheckGoodService(ServiceType::ldap, *dc, false));
        c.slot.fill({});
    }
    EXPECT_FALSE(sniff()->up);
}

TEST_F(DCInfoTest, IsRenewedForTheSameRealm) {
    ShiftedClock clock;
    isMitRealmSlot().fill([](const std::string& domain) { return domain == "eu.corp.test"; });
    const std::string kdc = "dc2.eu.corp.test";
    EXPECT_TRUE(SniffDC(kdc, "eu.corp.test", seconds(1))->up);
    const auto queue = getTimeQueue("bg-MAIN", true);
    clock.advance(seconds(3601));
    internalGetDCInfo(kdc);
    queue->runQueue(Deadline::after({}));
    EXPECT_TRUE(internalGetDCInfo(kdc)->up);
    reportFailure(kdc);
    EXPECT_TRUE(getDCInfo(kdc, Sniff::ifNeeded)->up);
    isMitRealmSlot().fill({});
}

TEST_F(DCInfoTest, TellsForWhatAControllerIsGood) {
    constexpr uint32_t ALL = DS_LDAP | DS_KDC | DS_GC | DS_TIME_SERVER;
    const struct {
        uint32_t flags;
        std::vector<ServiceType> blocked;
        const char* good;
    } cases[] = {
        {ALL, {}, "LDAP GC KDC KPASSWD SMB NTP "},
        {ALL & ~DS_GC, {}, "LDAP KDC KPASSWD SMB NTP "},
        {ALL & ~DS_KDC, {}, "NTP "},
        {ALL, {ServiceType::ldap}, "GC NTP "},
        {ALL, {ServiceType::kpasswd}, "NTP "},
        {ALL, {ServiceType::smb, ServiceType::ntp}, "LDAP GC KDC KPASSWD "},
    };
    for (const auto& c : cases) {
        DCInfo dc{.up = true, .flags = c.flags};
        for (const ServiceType service : c.blocked) dc.blockedServices |= serviceOf(service).bit();
        std::string good;
        for (const Service& service : SERVICES) {
            if (CheckGoodService(service.type, dc, false)) good += std::string(service.name) + " ";
            EXPECT_FALSE(CheckGoodService(service.type, dc, true));
        }
        EXPECT_EQ(good, c.good) << blockedServicesText(dc) << c.flags;
    }
}

}  // namespace
}  // namespace zorv
