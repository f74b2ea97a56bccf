// Connecting to the sockets of local daemons.
#pragma once

#include <string_view>

#include "safe/deadline.h"

// Connects to the Unix socket at `path`; `type` is SOCK_STREAM or SOCK_DGRAM. Returns the
// descriptor, or -1 with errno. While the daemon's listen queue is full the call waits, and fails
// with EAGAIN at the deadline.
int connectToSocket(std::string_view path, int type, Deadline deadline);
