// Scans the ports of a controller, in the background.
#pragma once

#include <string>
#include <vector>

#include "preflint/background.h"
#include "preflint/dc_record.h"
#include "preflint/test.h"

namespace preflint {

using PendingPort = Background<PortProbeResult>;

// Starts probing, at `address`, all ports that a joined host needs of a controller. The first
// element is the probe of LDAP over UDP. `host` is only used in the diagnostics.
std::vector<PendingPort> scanPorts(const std::string& host, const std::string& address);

// Waits up to half a second for the probe `port` to end. Other work on the same controller calls
// this first, so that it does not distort the response time by which controllers are ranked.
void letAnswerFirst(const PendingPort& port);

// Returns the probe of the global catalog's port at `address`. The first call for an address starts
// the probe, so it can be started before its result is needed.
const PendingPort& catalogPort(const std::string& address);

// Returns whether all `ports` answered. If not, `test` gets a warning that lists the failed ports.
// `kind` is "DC" or "GC".
bool reportPorts(Test& test, const char* kind, const std::vector<PortProbeResult>& ports);

}  // namespace preflint
