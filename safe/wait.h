// Waiting for a descriptor.
#pragma once

#include <poll.h>

#include "safe/deadline.h"

// Waits until one of `events` (POLLIN, POLLOUT) is there. Returns 1 then, 0 when the deadline
// passed, -1 on failure with errno; errno is 0 when the other side hung up and nothing of what was
// asked for can come any more. Signals don't end the wait.
int waitFor(int descriptor, short events, Deadline deadline);

// The same with a limit in seconds; a negative one is no limit.
int IOWait(int descriptor, int seconds, short events);
int SendWait(int descriptor, int seconds);
int RecvWait(int descriptor, int seconds);
