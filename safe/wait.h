// Waiting for a descriptor.
#pragma once

#include <poll.h>

#include "safe/deadline.h"

// Waits until the descriptor is ready for one of `events` (POLLIN, POLLOUT). Returns 1 when it is
// ready, 0 when the deadline passed, and -1 with errno on failure. -1 with errno 0 means that the
// peer hung up or the descriptor has an error. Signals don't end the wait.
int waitFor(int descriptor, short events, Deadline deadline);

// Like `waitFor`, with a limit in seconds; a negative limit means no limit. `SendWait` waits for
// POLLOUT and `RecvWait` for POLLIN.
int IOWait(int descriptor, int seconds, short events);
int SendWait(int descriptor, int seconds);
int RecvWait(int descriptor, int seconds);
