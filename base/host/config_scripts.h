// Running the product's scripts that change the host's configuration and restart its services.
#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system/spawn.h"

namespace zorv {

// Runs a script with its standard streams on /dev/null. With `SpawnMode::start` it returns the
// process id. With `SpawnMode::wait` it returns the wait status, or -1 after at most 300 seconds
// (less when `quorad.watch.death.timeout` is short), and the script then keeps running. Returns -1
// when the script can't be started.
int RunConfigScript(const std::string& script, const std::vector<std::string>& arguments,
                    SpawnMode mode, std::function<void()> childSetup = {});

// Runs a script from /opt/velmora/scripts in that directory with the umask 077, and waits for it.
// Returns 0 when the script succeeded.
int RunAutoEditScript(const std::string& script, const std::vector<std::string>& arguments);

// Runs the nscd script with the argument "flush" or "restart". Returns like `RunConfigScript`.
int ReConfigSystemServices(const std::string& argument, SpawnMode mode);

// Returns the id of a running process with the command name `command`, or 0.
pid_t findProcessId(std::string_view command);

}  // namespace zorv
