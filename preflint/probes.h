// Whether a single port answers. No probe throws, and each has its time-out.
#pragma once

#include <netinet/in.h>

#include <ctime>
#include <string>

namespace preflint {

enum class ProbeOutcome : int { answered = 0, timedOut = 1, failed = 2 };

// 10 seconds at most.
ProbeOutcome probeTcpPort(const sockaddr_in& address);
// Waits as long as "quorad.tcp.connect.timeout" says.
ProbeOutcome probeSmbPort(const sockaddr_in& address);

// Ask the server at a dotted address for the addresses of `name`, 2 seconds at most. Also an answer
// that there is no such name is one.
ProbeOutcome probeDnsUdp(const std::string& server, const std::string& name);
ProbeOutcome probeDnsTcp(const std::string& server, const std::string& name);

// Whether DNS servers are asked to ask others.
bool recursionWanted();

// Seconds on a clock that nobody moves, to time probes with.
double nowSeconds();
// Local time as "Thu Jan, 01 00:00:00 UTC".
std::string formatTime(time_t time);

}  // namespace preflint
