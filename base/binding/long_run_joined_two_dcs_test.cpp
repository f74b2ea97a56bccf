// One process stays bound to its domain through all that happens to a daemon in months.

#include <gmock/gmock.h>

#include <filesystem>

#include "base/binding/ad_binding.h"
#include "base/binding/machine_binding.h"
#include "base/binding/test_live_controller.h"
#include "base/binding/test_relay.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_name_server.h"
#include "base/foundation/properties.h"
#include "base/kerberos/change_password.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/machine_credentials.h"
#include "base/kerberos/user_ccache.h"
#include "base/locate/discovery.h"
#include "base/locate/network_state.h"
#include "base/locate/startup.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

constexpr const char* DC1 = "dc1.corp.test";
constexpr const char* DC2 = "dc2.corp.test";

class LongRun : public testing::Test {
protected:
    static void SetUpTestSuite() {
        startLocating();
        // A busy machine's controllers are slow, not dead.
        Props().loadText("dc.fast.sweep.pattern: 2\ndc.deep.sweep.pattern: 5\n");
    }
    LongRun() { binding.setGicCallback(gic_with_keytab_callback); }

    Logon logOn(const std::string& service = {}) {
        return getCredentialsForPrincipal(context, "Administrator@CORP.TEST",
                                          getenv("DOMAIN_PASSWORD"), {.service = service});
    }
    void expectSearch(const char* server) {
        const SearchRequest users{.filter = "(cn=user010*)", .base = "OU=People,DC=corp,DC=test"};
        EXPECT_EQ(binding.search(users).size(), 10u);
        EXPECT_EQ(binding.getServer(), server);
    }
    // Both work after `event`; the logon comes first, so that no binding has paved its way.
    void expectService(const char* event, const char* server) {
        SCOPED_TRACE(event);
        EXPECT_EQ(logOn().code, 0);
        expectSearch(server);
    }

    // Leaves the machine's cache as it is when its tickets have run out.
    void expireTickets() {
        KerberosCreds tgt = getMachineCreds(context, machine, 1h).creds;
        krb5_creds expired = *tgt;
        expired.times.endtime = static_cast<krb5_timestamp>(wallSeconds() - 3600);
        storeUserCredentials(context, cacheName, {0, 0, "root"}, expired);
    }
    static unsigned failuresOf(const char* dc) { return networkState().getDCStat(dc).failures; }

    const LiveController dc1{"DC1"}, dc2{"DC2"};
    KerberosContext context;
    const KerberosPrincipal machine = snameToPrincipal(context);
    const std::string cacheName = bindWithMachineCredentials();
    ADBinding binding{{.domain = "corp.test", .server = DC1}, cacheName};
};

TEST_F(LongRun, OutlivesItsTicketsItsConnectionsAndEachController) {
    {
        Relay relay("10.77.0.1");
        expectService("the start", DC1);
        relay.hangUp();
        expectService("a closed idle connection", DC1);
        // A change is never repeated, so it must not be sent on the closed connection.
        relay.hangUp();
        EXPECT_THROW(binding.remove(ADObject("CN=Nobody,DC=corp,DC=test"), TreeDelete::no),
                     LDAPNoSuchObjectException);

        expireTickets();
        relay.hangUp();
        expectService("an expired TGT", DC1);
        // Samba refuses a TGT during its last two minutes.
        getMachineCredsToCCache(context, cacheName, machine, 60s);
        relay.hangUp();
        expectService("a TGT that only the KDC takes for expired", DC1);
        std::filesystem::remove("/etc/krb5.ccache");
        relay.hangUp();
        expectService("a vanished cache", DC1);
        EXPECT_TRUE(hasValidTgt(context, cacheName));
    }
    expectService("a connection that a firewall has forgotten", DC1);
    EXPECT_EQ(failuresOf(DC1) + failuresOf(DC2), 0u);

    dc1.stop();
    expireTickets();
    expectService("the loss of the first controller", DC2);
    dc1.start();
    expectService("its return", DC2);
    dc2.stop();
    expectService("the loss of the second controller", DC1);
    dc2.start();
    expectService("its return", DC1);
}

TEST_F(LongRun, WaitsOnceForASilentKdc) {
    ASSERT_EQ(getDCForDomain("corp.test", ServiceType::kdc), DC1);
    const PacketFilter silent("ip saddr 10.77.0.1 meta l4proto { tcp, udp } th sport 88 drop");
    EXPECT_EQ(logOn().code, 0);
    const Deadline withoutTimeout = Deadline::after(10s);
    EXPECT_EQ(logOn().code, 0);
    EXPECT_FALSE(withoutTimeout.hasPassed());
}

// A virtual machine that was paused is behind.
TEST_F(LongRun, LeavesAControllerWhoseClockIsOff) {
    for (const char* shift : {"-10m", "+10m"}) {
        SCOPED_TRACE(shift);
        for (const LiveController& dc : {dc1, dc2}) dc.stop();
        dc1.start(shift);
        networkState().flush();
        EXPECT_THROW(binding.connect(DC1), KerberosException) << "there is no other clock";
        dc2.start();
        binding.connect(DC1);
        expectService("the change of its clock", DC2);
    }
    dc1.stop();
    dc1.start();
}

TEST_F(LongRun, AsksAnotherControllerOnceAMinuteWhileItsOwnClockIsOff) {
    for (const LiveController& dc : {dc1, dc2}) {
        dc.stop();
        dc.start("+10m");
    }
    {
        Relay other("10.77.2.1");
        ShiftedClock clock;
        const auto asksOther = [&] {
            EXPECT_THROW(binding.connect(DC1), KerberosException);
            EXPECT_EQ(binding.getServer(), DC1);
            return !other.takeTraffic().empty();
        };
        EXPECT_TRUE(asksOther());
        EXPECT_FALSE(asksOther());
        clock.advance(61s);
        EXPECT_TRUE(asksOther());
    }
    for (const LiveController& dc : {dc1, dc2}) {
        dc.stop();
        dc.start();
    }
}

TEST_F(LongRun, ChangesAPasswordAtAnotherController) {
    const Logon logon = logOn("kadmin/changepw");
    ASSERT_EQ(logon.code, 0);
    const std::string dc = getDCForDomain("corp.test", ServiceType::kpasswd);
    (dc == DC1 ? dc1 : dc2).stop();
    // Only a controller that has answered can say that.
    EXPECT_THAT([&] { changeKrb5Password(context, *logon.creds, "short"); },
                testing::ThrowsMessage<BaseException>("password policy not matched"));
}

}  // namespace
}  // namespace zorv
