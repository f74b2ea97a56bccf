// Connecting to the sockets of local daemons.
#pragma once

#include <string_view>

#include "safe/deadline.h"

// A connected socket of the type (SOCK_STREAM, SOCK_DGRAM), or -1 with errno. A daemon whose queue
// is full is waited for; EAGAIN when it still is at the deadline.
int connectToSocket(std::string_view path, int type, Deadline deadline);
