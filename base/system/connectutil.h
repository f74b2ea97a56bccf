// Connecting, sending and receiving on sockets, with a limit on every wait. Nothing here throws.
#pragma once

#include <netinet/in.h>
#include <sys/types.h>

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "safe/deadline.h"

namespace zorv {

// Connects the socket. Returns 0, ETIME when the deadline passed, or the errno value of the
// failure.
int connectWithTimeout(int socket, const sockaddr_in& address, Deadline deadline);
// Like `connectWithTimeout`, with fewer system calls, for a socket that is non-blocking already.
int connectNonBlocking(int socket, const sockaddr_in& address, Deadline deadline);

// Tests a TCP port. Returns 0 when it accepts a connection, 1 when it refuses or is unreachable,
// and -1 when it doesn't answer within `quorad.tcp.connect.timeout`.
int checkTcpConnect(const sockaddr_in& address);

// What the two functions below return when the deadline passed; errno is then ETIME.
constexpr ssize_t IO_TIMED_OUT = -2;

// Each makes one transfer, which may be partial, and returns the number of bytes, IO_TIMED_OUT, or
// -1 with errno. A read of 0 bytes means that the peer has closed. Writing to a closed peer raises
// no SIGPIPE.
ssize_t readWithTimeout(int socket, void* buffer, size_t size, Deadline deadline);
ssize_t writeWithTimeout(int socket, std::string_view bytes, Deadline deadline);

// The peer's address and port, such as "10.1.2.3:389"; empty when the socket is not connected.
std::string getPeerName(int socket);

// The two functions below try the given TCP ports of the dotted IPv4 address `ip` in parallel.

// Returns 0 as soon as one port accepts, or when `ports` is empty. Otherwise returns an errno
// value, ETIMEDOUT when the deadline passed. A refused connection doesn't count as a sign of life,
// since firewalls also refuse on behalf of hosts that are gone.
int CheckIPAliveWithTimeout(const std::string& ip, const std::vector<int>& ports,
                            Deadline deadline);
// The ports that accept a connection before the deadline, in the order of `ports`.
std::vector<int> CheckGoodPort(const std::string& ip, const std::vector<int>& ports,
                               Deadline deadline);

}  // namespace zorv
