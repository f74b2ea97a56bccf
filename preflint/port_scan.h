// Which ports of a controller answer.
#pragma once

#include <string>
#include <vector>

#include "preflint/background.h"
#include "preflint/dc_record.h"
#include "preflint/test.h"

namespace preflint {

using PendingPort = Background<PortProbeResult>;

// Begins to try all ports of a controller that a joined host needs, that of LDAP over UDP first.
std::vector<PendingPort> scanPorts(const std::string& host, const std::string& address);

// Keeps other work off a controller until its first port has answered, since that time is compared
// with those of other controllers.
void letAnswerFirst(const PendingPort& port);

// The port of the global catalog. It is tried once, so that a check can begin with that before the
// result is wanted.
const PendingPort& catalogPort(const std::string& address);

// Warns of those that don't answer. `kind` is "DC" or "GC". Returns whether all do.
bool reportPorts(Test& test, const char* kind, const std::vector<PortProbeResult>& ports);

}  // namespace preflint
