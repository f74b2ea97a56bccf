// Runs the programs that the configuration names. No shell is involved, so there is no quoting:
// blanks always separate the words of a command line.
#pragma once

#include <string>
#include <vector>

#include "base/system/spawn.h"

namespace zorv {

// Runs the program at the path `words[0]` through `spawnfve`, returns its result, and logs a
// failure. Unless `options.descriptors` is set, the program reads from /dev/null, and its output is
// appended to `outputFile`, or dropped when that is empty.
int CmdExec(const std::vector<std::string>& words, SpawnMode mode, SpawnOptions options = {},
            const std::string& outputFile = {});

// Runs a hook, a program that the administrator has configured for an event, without arguments, and
// returns what `CmdExec` returns. The hook gets SIGTERM when it still runs at the deadline. Throws
// FileSecurityException when the program fails the checks of `DoFileSecChk`.
int runHook(const std::string& path, Deadline deadline);

// Starts `quorad.dynamic.dns.command`, which registers this host's addresses in DNS, and doesn't
// wait for it. Returns its process id, -1 when it can't be started, or 0 when
// `quorad.dynamic.dns.enabled` is off.
int DynamicDnsUpdate();

}  // namespace zorv
