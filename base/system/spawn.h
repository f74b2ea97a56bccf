// Starting other programs.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "safe/deadline.h"

namespace zorv {

enum class SpawnMode : int {
    wait = 0,     // until the program ends
    start = 1,    // and go on
    replace = 2,  // the calling program
};

struct SpawnOptions {
    // Entry i becomes descriptor i of the program; -1 leaves it closed, and so is every other one.
    // Without entries the program inherits all that isn't close-on-exec.
    std::vector<int> descriptors{};
    // How long to wait, and whether a program that takes longer is ended with SIGTERM.
    Deadline deadline = Deadline::never();
    bool killOnTimeout = false;
    // "NAME=value" entries that replace the caller's environment.
    std::optional<std::vector<std::string>> environment{};
    // Runs in the child right before the program. Other threads' locks are never released there:
    // only async-signal-safe calls.
    std::function<void()> childSetup{};
};

// Starts the program at `path`; `arguments` begins with its name. No shell is involved.
//
// Returns what `waitpid` reports, or the process id when it doesn't wait; -1 with errno when the
// program can't be started, ETIMEDOUT when it still runs at the deadline. When it waits, a
// failure after the child was made is the exit code 256 - errno.
int spawnfve(SpawnMode mode, const std::string& path, const std::vector<std::string>& arguments,
             const SpawnOptions& options = {});

// Collects the programs that nobody waited for and that have ended; every start does so too. The
// number of a collected one may become another process's: don't send it signals.
void reapChildren();

}  // namespace zorv
