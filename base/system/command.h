// Running the programs that the configuration names. There is no shell, and so no quoting either:
// blanks separate the words of a command line.
#pragma once

#include <string>
#include <vector>

#include "base/system/spawn.h"

namespace zorv {

// Starts the program `words[0]`, which is a path, and logs how it failed. Returns what `spawnfve`
// does. Unless the options give descriptors, there is nothing for it to read, and what it writes is
// added to `outputFile`, or lost without one.
int CmdExec(const std::vector<std::string>& words, SpawnMode mode, SpawnOptions options = {},
            const std::string& outputFile = {});

// Runs a program that the administrator has named for an event. The whole text is its path. It is
// ended when it still runs at the deadline. Throws FileSecurityException when anybody else could
// have changed it.
int runHook(const std::string& path, Deadline deadline);

// Starts the command that tells the DNS server of this host's addresses, when the configuration
// wants that. Returns 0 when it doesn't, the process id, or -1.
int DynamicDnsUpdate();

}  // namespace zorv
