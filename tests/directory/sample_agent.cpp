#include "tests/directory/sample_agent.h"

#include <signal.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "base/agent/ageing.h"
#include "base/binding/test_live_controller.h"
#include "base/directory/bindings.h"
#include "base/dns/cache.h"
#include "base/dns/servers.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/host/health.h"
#include "base/locate/network_state.h"
#include "base/system/process.h"
#include "tests/agent_console/stand_in_daemon.h"

namespace zorv {

namespace {

constexpr char CONFIGURATION[] = "/etc/velmorix/velmorix.conf";
constexpr char FIRST_ZONE[] = "classic";
// Where the files that the join has left are kept for later tests.
constexpr char JOINED_FILES[] = "/tmp/joined-host";

void forgetTheNetwork() {
    networkState().flush();
    dnsCache().flush();
    flushDnsServers();
}

void restoreJoinedHost() {
    const std::string kept = JOINED_FILES;
    if (!std::filesystem::exists(kept))
        outputOf("mkdir " + kept + " && cp -a /var/velmorix /etc/krb5.conf " + kept);
    outputOf("rm -rf /var/velmorix /etc/krb5.ccache /etc/krb5.conf.* && cp -a " + kept +
             "/velmorix /var && cp -a " + kept + "/krb5.conf /etc && mkdir -p /etc/velmorix");
    std::ofstream(CONFIGURATION, std::ios::trunc);
    Props().reload();
    clearSettingCache();
}

void setTrustDirections(int ofCorp, int ofOther) {
    const auto set = [](const std::string& controller, const std::string& dn, int direction) {
        outputOf("printf 'dn: " + dn + "\\nchangetype: modify\\nreplace: trustDirection\\n" +
                 "trustDirection: " + std::to_string(direction) + "\\n' | $ON_" + controller +
                 " ldbmodify -H /mnt/private/sam.ldb --configfile=/mnt/etc/smb.conf");
    };
    for (const char* controller : {"DC1", "DC2"})
        set(controller, "CN=other.test,CN=System,DC=corp,DC=test", ofCorp);
    set("DC3", "CN=corp.test,CN=System,DC=other,DC=test", ofOther);
}

}  // namespace

SampleAgentTest::SampleAgentTest() {
    setSignalHandler(SIGPIPE, SIG_IGN);
    restoreJoinedHost();
}

SampleAgentTest::~SampleAgentTest() {
    stopAgent();
    goOnline();
    if (m_isTrustOneWay) setTrustDirections(3, 3);
    if (m_hasChangedZone) joinZone(FIRST_ZONE);
}

void SampleAgentTest::configure(const std::string& lines) {
    std::ofstream(CONFIGURATION, std::ios::app) << lines << '\n';
    Props().reload();
}

void SampleAgentTest::joinZone(const std::string& zone) {
    if (zone == FIRST_ZONE && !m_hasChangedZone) return;
    outputOf("$JOIN_ZONE " + zone);
    clearSettingCache();
    m_hasChangedZone = zone != FIRST_ZONE;
}

void SampleAgentTest::startAgent(const std::string& zone) {
    if (!zone.empty()) joinZone(zone);
    m_daemon = std::make_unique<StandInDaemon>();
    awaitBackgroundWork();
}

void SampleAgentTest::stopAgent() {
    m_daemon.reset();
    clearSettingCache();
    ClearSystemHealth();
    forgetTheNetwork();
}

void SampleAgentTest::restartAgent() {
    stopAgent();
    startAgent();
}

void SampleAgentTest::makePeriodicCalls() { m_daemon->makePeriodicCalls(); }

void SampleAgentTest::awaitBackgroundWork() { m_daemon->awaitBackgroundWork(); }

void SampleAgentTest::stopController(const std::string& name) {
    if (m_stopped.insert(name).second) LiveController(name).stop();
}

void SampleAgentTest::startController(const std::string& name) {
    if (m_stopped.erase(name)) LiveController(name).start();
}

void SampleAgentTest::goOffline() {
    for (const std::string name : {"DC1", "DC2", "DC3"})
        if (getenv(("ON_" + name).c_str())) stopController(name);
    if (m_daemon) disconnectBindings();
}

void SampleAgentTest::goOnline() {
    // The other forest comes first, since the controllers of ours look for it when they start.
    for (const char* name : {"DC3", "DC2", "DC1"}) startController(name);
    const Deadline deadline = Deadline::after(std::chrono::minutes(2));
    for (;;) {
        forgetTheNetwork();
        if (!m_daemon) return;
        ageBindings();
        if (isConnected() && gcBinding()->isAvailable()) break;
        ASSERT_FALSE(deadline.hasPassed()) << "The agent does not reconnect";
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    awaitBackgroundWork();
}

void SampleAgentTest::makeTrustOneWay() {
    setTrustDirections(/*outbound*/ 2, /*inbound*/ 1);
    m_isTrustOneWay = true;
}

}  // namespace zorv
