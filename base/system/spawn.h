// Starting other programs.
#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "safe/deadline.h"

namespace zorv {

enum class SpawnMode : int {
    wait = 0,     // wait until the program ends
    start = 1,    // start the program and return at once
    replace = 2,  // replace the calling program, without a fork
};

struct SpawnOptions {
    // Entry i becomes descriptor i of the program; -1 leaves that descriptor closed. All other
    // descriptors are closed too. With no entries, the program inherits every descriptor that isn't
    // close-on-exec.
    std::vector<int> descriptors{};
    // The end of the wait in SpawnMode::wait, and whether a program that still runs then gets
    // SIGTERM.
    Deadline deadline = Deadline::never();
    bool killOnTimeout = false;
    // "NAME=value" entries that replace the caller's environment.
    std::optional<std::vector<std::string>> environment{};
    // Runs in the child process right before `execve`. It may make only async-signal-safe calls,
    // since locks that other threads held at the fork are never released there.
    std::function<void()> childSetup{};
};

// Starts the program at `path`, without a shell. The first of `arguments` is the program's name.
//
// Returns the wait status with SpawnMode::wait, and the process id with SpawnMode::start. Returns
// -1 with errno when the program can't be started, or with ETIMEDOUT when it still runs at the
// deadline. With SpawnMode::wait, a failure between fork and exec shows as the exit code 256 -
// errno.
int spawnfve(SpawnMode mode, const std::string& path, const std::vector<std::string>& arguments,
             const SpawnOptions& options = {});

// Waits for a child that the caller has forked itself. Returns its wait status, or -1 with errno.
int waitForEnd(pid_t child);

// Reaps the children that have ended and that `spawnfve` did not wait for. Every `spawnfve` does
// this too. The id of a reaped child may be reused, so don't send signals to an id that `spawnfve`
// returned.
void reapChildren();

}  // namespace zorv
