// The upkeep that the daemon does on its schedules, and what the agent knows about itself.

#include "base/agent/agent.h"
#include "base/host/health.h"
#include "base/locate/discovery.h"
#include "base/system/random_util.h"
#include "tests/agent_console/console.h"
#include "tests/agent_console/periodic_calls.h"
#include "tests/agent_console/stand_in_daemon.h"

namespace zorv::console {
namespace {

std::string failureOf(const PeriodicCall& call) {
    try {
        call.make();
        return "done";
    } catch (const ZORVException& e) {
        return std::string("failed: ") + e.what();
    }
}

const Commands commands = {
    {"domains", "", "shows the known domains and UPN suffixes",
     [](const Arguments&, std::ostream& out) {
         out << ADAgent::getDomainListText("Domains:");
         const auto suffixes = getAltUpnMap();
         for (const auto& [forest, names] : *suffixes)
             out << "UPN suffixes of " << forest << ": " << joinComma(names) << '\n';
         return Answer::ok;
     }},
    {"refresh-domains", "", "discovers the domains anew and writes them into krb5.conf",
     [](const Arguments&, std::ostream& out) {
         if (!ADAgent::updateDomainInfoMap()) out << "The list may not be up to date.\n";
         ADAgent::updateKrb5ConfWithDomains();
         return Answer::ok;
     }},
    {"age", "", "refreshes the locator, reconnects and moves the bindings, and shows them",
     [](const Arguments&, std::ostream& out) {
         refresh();
         ADAgent::ageBindings();
         ADAgent::refreshBindings();
         out << ADAgent::dumpInternals();
         return Answer::ok;
     }},
    {"flush", "", "empties the caches",
     [](const Arguments&, std::ostream&) {
         ADAgent::flushAllCaches();
         return Answer::ok;
     }},
    {"health", "", "shows whether the agent is connected, and what has failed",
     [](const Arguments&, std::ostream& out) {
         out << "started: " << boolToString(isStarted()) << '\n'
             << "connected: " << boolToString(ADAgent::isConnected()) << '\n'
             << GetSystemHealthReport();
         return Answer::ok;
     }},
    {"machine-password", "", "gives the computer's account a new random password",
     [](const Arguments&, std::ostream& out) {
         ADAgent::changePassword(newPassword(), UseKrbCache::yes);
         out << ADAgent::pwdChangeStatusText();
         return Answer::ok;
     }},
    {"reload", "", "reads the configuration and the settings again",
     [](const Arguments&, std::ostream&) {
         StandInDaemon::reload();
         return Answer::ok;
     }},
    {"upkeep", "[CALL]", "makes the calls that a daemon makes on its timers, or one of them",
     [](const Arguments& arguments, std::ostream& out) {
         Answer answer = Answer::notFound;
         for (const PeriodicCall& call : periodicCalls()) {
             if (!arguments.empty() && arguments[0] != call.name) continue;
             answer = Answer::ok;
             out << call.name << ": " << failureOf(call) << '\n';
         }
         return answer;
     }},
};

}  // namespace
}  // namespace zorv::console
