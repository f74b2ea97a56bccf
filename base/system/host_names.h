// The names of this host. All are in lower case unless said otherwise.
#pragma once

#include <string>

namespace zorv {

// The host name up to its first dot; empty when `gethostname` fails.
std::string shortLocalHostName();
// The canonical name that the host name resolves to, or the host name itself when it doesn't
// resolve; empty when `gethostname` fails.
std::string fullLocalHostName();

// The DNS name under which this host joined its domain (the setting "host"). This function and
// those below throw IOException when the host is not joined.
std::string joinedHostName();
// The joined name up to its first dot; empty when the name has no dot.
std::string shortJoinedHostName();
// The computer's pre-Windows 2000 (NetBIOS) name, in the case in which the setting "prew2k.host"
// has it. Without that setting it is `shortJoinedHostName`, which root then saves there.
std::string preWin2kHostName();
// The name of the computer account: the pre-Windows 2000 name followed by "$".
std::string machineAccountName();

}  // namespace zorv
