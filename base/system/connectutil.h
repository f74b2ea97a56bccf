// Connecting, sending and receiving with an end to every wait. Nothing here throws.
#pragma once

#include <netinet/in.h>
#include <sys/types.h>

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "safe/deadline.h"

namespace zorv {

// 0, ETIME when the deadline passed, else the errno value of the failure.
int connectWithTimeout(int socket, const sockaddr_in& address, Deadline deadline);
// The same with fewer system calls, for a socket that was made non-blocking.
int connectNonBlocking(int socket, const sockaddr_in& address, Deadline deadline);

// Whether the TCP port accepts connections: 0, 1 when it refuses or can't be reached, -1 when it
// doesn't answer in the time that the configuration allows.
int checkTcpConnect(const sockaddr_in& address);

// What these return when the deadline passed; errno is ETIME then.
constexpr ssize_t IO_TIMED_OUT = -2;

// Each makes one transfer and returns its size, or -1 with errno. 0 from reading: the peer has
// closed. A peer that is gone raises no SIGPIPE.
ssize_t readWithTimeout(int socket, void* buffer, size_t size, Deadline deadline);
ssize_t writeWithTimeout(int socket, std::string_view bytes, Deadline deadline);

// The other side as "10.1.2.3:389"; empty when there is none.
std::string getPeerName(int socket);

// Both try all TCP ports of a dotted IPv4 address at once.

// 0 as soon as one of them accepts, or when there are none to try; else an errno value, ETIMEDOUT
// when the deadline passed. A refusal is no answer: firewalls send it for hosts that are gone.
int CheckIPAliveWithTimeout(const std::string& ip, const std::vector<int>& ports,
                            Deadline deadline);
// Those that accept before the deadline, in the order given.
std::vector<int> CheckGoodPort(const std::string& ip, const std::vector<int>& ports,
                               Deadline deadline);

}  // namespace zorv
