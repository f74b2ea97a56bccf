// What this host is called, and who answers on its SSH port.
#pragma once

#include <string>

namespace preflint {

void whatSsh();

// Tells the host's addresses and what DNS calls them, and keeps both in the settings. Does nothing
// without a DNS server.
void ipDiagnostics();

// The first line that the SSH server of this host sends; empty when there is none.
std::string findLocalSshBanner();

// Tells which lines of /etc/hosts are malformed.
void checkHostsFile();

}  // namespace preflint
