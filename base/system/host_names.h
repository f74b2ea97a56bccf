// The names of this host. All are in lower case unless said otherwise.
#pragma once

#include <string>

namespace zorv {

// The host name up to its first dot; empty when the system doesn't tell.
std::string shortLocalHostName();
// The canonical name that the host name resolves to, else the host name; empty when the system
// doesn't tell.
std::string fullLocalHostName();

// The name under which this host joined its domain. These throw IOException when it hasn't.
std::string joinedHostName();
// Up to the first dot; empty when there is none.
std::string shortJoinedHostName();
// The computer's pre-Windows 2000 name, spelled as it is stored.
std::string preWin2kHostName();
// The computer account: the name above with "$".
std::string machineAccountName();

}  // namespace zorv
