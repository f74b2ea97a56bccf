// The fixture of tests that run a real agent on the joined sample host.
//
//   using Users = SampleAgentTest;
//
//   TEST_F(Users, AreKnownWithoutController) {
//       startAgent("web");
//       ...
//       goOffline();
//       restartAgent();
//       ...
//   }
//
// Each test begins on a host that has just joined the first sample zone, with no configuration and
// with all controllers up. What a test changes in the directory stays for the next ones.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <set>
#include <string>

#include "base/kerberos/test_domain.h"

namespace zorv {

class StandInDaemon;

class SampleAgentTest : public testing::Test {
protected:
    SampleAgentTest();
    ~SampleAgentTest() override;

    // Adds lines such as "xr.enabled: false\n" to the configuration file, and reloads it.
    static void configure(const std::string& lines);

    // Moves the host to a zone of tests/domain/zones.txt. The agent must not be running.
    void joinZone(const std::string& zone);
    // Starts the agent as the daemon would, and waits for the background work of its start. With a
    // zone the host joins that first.
    void startAgent(const std::string& zone = {});
    // Ends the agent and forgets what its process has learned. The files stay.
    void stopAgent();
    void restartAgent();
    // Makes all the calls that the daemon makes on its timers, once.
    void makePeriodicCalls();
    // Returns when "bg-MAIN" and "bg-SECOND" have run the tasks that are due.
    void awaitBackgroundWork();

    // The names are "DC1", "DC2" and "DC3". The agent is not told.
    void stopController(const std::string& name);
    void startController(const std::string& name);
    // Stops all controllers, and puts a running agent into disconnected mode.
    void goOffline();
    // Starts all controllers, and lets a running agent age its bindings until it is connected.
    void goOnline();

    // With two forests: OTHER.TEST no longer trusts CORP.TEST, until the test ends. To be called
    // before the agent starts.
    void makeTrustOneWay();

private:
    std::unique_ptr<StandInDaemon> m_daemon;
    std::set<std::string> m_stopped;
    bool m_isTrustOneWay = false;
    bool m_hasChangedZone = false;
};

}  // namespace zorv
