// Asks the agent daemon to read an object of the directory anew.
#pragma once

#include <string_view>

// Refreshes the user (`type` 0) or group (`type` 1) called `name`. Returns false when the daemon
// reports a failure or the exchange fails; the latter is logged. Throws std::runtime_error when it
// can't connect to the daemon.
bool refreshDirectoryObject(int type, std::string_view name);
