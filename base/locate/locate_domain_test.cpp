#include "base/locate/startup.h"

#include <gmock/gmock.h>

#include <cmath>
#include <fstream>
#include <optional>
#include <thread>

#include "base/dns/servers.h"
#include "base/dns/sntp.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/properties.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/slots.h"
#include "base/ldap/udp_binding.h"
#include "base/locate/dc_info.h"
#include "base/locate/domain_time.h"
#include "base/locate/kdc_probe.h"
#include "base/locate/thread_context.h"

namespace zorv {
namespace {

constexpr char DC1[] = "dc1.corp.test";

class StartedInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() {
        std::ofstream("/etc/krb5.conf").close();
        Props().loadText("dc.fast.sweep.pattern: 2\ndc.deep.sweep.pattern: 5\n");
        startLocating();
    }
};

TEST_F(StartedInDomain, GetsTicketsFromTheDomainsControllers) {
    const auto logOn = [] {
        KerberosContext context;
        return getCredentialsForPrincipal(context, "Administrator@CORP.TEST",
                                          getenv("DOMAIN_PASSWORD"), {})
            .code;
    };
    EXPECT_EQ(logOn(), 0);
    EXPECT_TRUE(getDCInfo(DC1, Sniff::never)->up);
    // One that can't be reached doesn't count.
    setForcedKdc("corp.test", "dc7.corp.test");
    EXPECT_EQ(logOn(), 0);
    clearForcedKdc("corp.test");
    EXPECT_EQ(controllersOfSlot()("corp.test", true), std::vector<std::string>{DC1});
}

TEST_F(StartedInDomain, GetsASignOfLifeFromTheKdc) {
    const auto soon = [] { return Deadline::after(std::chrono::milliseconds(300)); };
    EXPECT_EQ(probeKdcOverUdp("10.77.0.1", Deadline::after(std::chrono::seconds(10))), 0);
    EXPECT_EQ(probeKdcOverUdp("10.77.0.77", soon()), ETIME);
    EXPECT_EQ(probeKdcOverUdp("127.0.0.1", soon()), ECONNREFUSED);
}

TEST_F(StartedInDomain, ConnectsWhereTheControllerAnsweredLast) {
    ASSERT_TRUE(getDCInfo(DC1, Sniff::ifNeeded)->up);
    // Without anybody to ask about its name.
    outputOf("mv /etc/resolv.conf /tmp");
    flushDnsServers();
    UDPBinding controller("DC1.corp.test");
    EXPECT_FALSE(controller.fetch({.attributes = {"1.1"}}).isNull());
    outputOf("mv /tmp/resolv.conf /etc");
    flushDnsServers();
}

// Writes down what the clock would be set to.
class RecordingClock final : public Clock {
public:
    RecordingClock() { replaceClock(this); }
    ~RecordingClock() override { replaceClock(nullptr); }

    int step(const timeval& time) override {
        stepped = static_cast<double>(time.tv_sec - wallSeconds());
        return 0;
    }
    int adjust(timex& adjustment) override {
        // Nobody else keeps it.
        if (adjustment.modes == 0) return TIME_ERROR;
        slewed = static_cast<double>(adjustment.offset) / 1e6;
        return TIME_OK;
    }

    std::optional<double> stepped;
    std::optional<double> slewed;
};

void setControllersTime(const std::string& shift) {
    const std::string onDC1 = getenv("ON_DC1") + std::string(" ");
    outputOf(onDC1 + "sh -c 'pkill -x chronyd; while pgrep -x chronyd; do sleep 0.05; done'");
    outputOf(onDC1 + "sh -c 'FAKETIME=" + shift +
             " LD_PRELOAD=$(ls /usr/lib/*/faketime/libfaketime.so.1)"
             " setsid chronyd $CHRONYD_OPTIONS >/dev/null 2>&1 &'");
    for (int attempt = 0; attempt < 100; ++attempt) {
        try {
            getNtpTime(DC1);
            return;
        } catch (const ZORVException&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    }
    FAIL() << "chronyd doesn't start";
}

TEST_F(StartedInDomain, SetsTheClockByTheDomain) {
    const struct {
        const char* shift;
        double seconds;
        bool steps;
    } cases[] = {{"+600s", 600, true}, {"-0.25s", -0.25, false}};
    for (const auto& c : cases) {
        setControllersTime(c.shift);
        RecordingClock clock;
        ASSERT_TRUE(domainSetTime("corp.test")) << c.shift;
        ASSERT_EQ(clock.stepped.has_value(), c.steps) << c.shift;
        ASSERT_EQ(clock.slewed.has_value(), !c.steps) << c.shift;
        EXPECT_NEAR(c.steps ? *clock.stepped : *clock.slewed, c.seconds, c.steps ? 2 : 0.2);
    }
    EXPECT_FALSE(domainSetTime("other.test"));
}

}  // namespace
}  // namespace zorv
