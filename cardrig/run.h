// One run of cardrig, after it has given up root.
#pragma once

#include "cardrig/options.h"
#include "cardrig/run_lock.h"

namespace smartcard {

// The exit statuses of cardrig. A run may also end with the value of a PamStatus.
enum ExitStatus : int {
    EXIT_DONE = 0,
    EXIT_UNREACHABLE = 2,
    EXIT_PASSWORD_EXPIRED = 3,
    EXIT_NOT_ROOT = 247,
    EXIT_OTHER_ERROR = 248,
    EXIT_LOCK_BUSY = 251,
    EXIT_NO_LOCK_FILE = 252,
    EXIT_CARD_ERROR = 254,
    EXIT_USAGE = 255,
};

// Checks the host, does what `options` ask for and returns the exit status. Errors are written to
// standard error.
int run(const Options& options, RunLock& lock, RootHelper& helper);

}  // namespace smartcard
