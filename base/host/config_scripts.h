// Running the product's scripts that change the host's configuration and restart its services.
#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system/spawn.h"

namespace zorv {

// Runs the script without input and output. With `SpawnMode::wait` the result is the wait status,
// or -1 when the script takes so long that the watchdog would end the agent; it then runs on. With
// `SpawnMode::start` it is the process id. -1 when the script can't be started.
int RunConfigScript(const std::string& script, const std::vector<std::string>& arguments,
                    SpawnMode mode, std::function<void()> childSetup = {});

// Runs an edit script in its own directory with the umask 077, and waits. 0 when it succeeded.
int RunAutoEditScript(const std::string& script, const std::vector<std::string>& arguments);

// Tells the name-service cache to "flush" or to "restart". Returns what `RunConfigScript` does.
int ReConfigSystemServices(const std::string& argument, SpawnMode mode);

// The id of a running process with that command name; 0 when there is none.
pid_t findProcessId(std::string_view command);

}  // namespace zorv
