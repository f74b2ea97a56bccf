// The checks of this host's addresses, names and SSH daemon.
#pragma once

#include <string>

namespace preflint {

// Runs `ipDiagnostics` and the test WHATSSH, and then the script test SSH if the daemon is OpenSSH.
void whatSsh();

// Prints the host's addresses and their names in DNS to the diagnostics, and stores both in
// `settings()`. Does nothing when no DNS server was chosen.
void ipDiagnostics();

// Returns the first line that the SSH daemon on 127.0.0.1:22 sends, or an empty text when there is
// none.
std::string findLocalSshBanner();

// Prints the malformed lines of /etc/hosts to the diagnostics. No group runs this check.
void checkHostsFile();

}  // namespace preflint
