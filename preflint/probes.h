// Probes of single ports. Every probe has a time-out, and none throws.
#pragma once

#include <netinet/in.h>

#include <ctime>
#include <string>

namespace preflint {

enum class ProbeOutcome : int { answered = 0, timedOut = 1, failed = 2 };

// Tries to connect to `address`, for 10 seconds at most.
ProbeOutcome probeTcpPort(const sockaddr_in& address);
// Tries an SMB negotiation with `address`, for "quorad.tcp.connect.timeout" at most.
ProbeOutcome probeSmbPort(const sockaddr_in& address);

// These ask the DNS server at the dotted address `server` for the addresses of `name`, for 2
// seconds at most. "No such name" counts as an answer.
ProbeOutcome probeDnsUdp(const std::string& server, const std::string& name);
ProbeOutcome probeDnsTcp(const std::string& server, const std::string& name);

// Returns whether the DNS probes ask for recursion: with -r, or when "quorad.dns.cachingserver" is
// true.
bool recursionWanted();

// Returns the monotonic clock in seconds, for timing probes.
double nowSeconds();
// Formats `time` as local time: "Thu Jan, 01 00:00:00 UTC".
std::string formatTime(time_t time);

}  // namespace preflint
