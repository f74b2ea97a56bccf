// The DNS servers of this host, which of them are alive, and which one is asked first.
#pragma once

#include <string>

namespace zorv {

// Whether the last sweep over the servers found one that answers. Before any sweep `isDnsUp` says
// no, and `isDnsAlive` says yes: nothing is known to be wrong.
bool isDnsUp();
bool isDnsAlive();

// For a timer of a long-running program: sweeps over the servers when that is due, and returns the
// seconds until the next call. Throws DNSUnavailableException when no server answers.
long periodicDnsResweep();

// Servers, statistics and cache contents for diagnostics.
std::string dnsServersStateText();

}  // namespace zorv
