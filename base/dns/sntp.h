// The time of other hosts (SNTP, RFC 4330), and setting this host's clock by it.
#pragma once

#include <ctime>
#include <optional>
#include <string>

#include "safe/clock.h"
#include "safe/deadline.h"

namespace zorv {

// Asks an SNTP server. Throws TimeoutException when it is silent for 5 seconds, BadDataException
// when there is no such host, others of the Base_Exception family for everything else.
time_t getNtpTime(const std::string& server, Deadline deadline = Deadline::never());

// Whether something else on this host keeps the clock.
bool isNtpdRunning();

// Moves this host's clock to the server's time: slowly when little is missing, else at once. Throws
// as `getNtpTime`, and SystemException when a clock that is far off can't be set.
void setTime(const std::string& server);

// For a timer of a long-running program: sets the clock by the domain that this host has joined
// when the last time, which it then writes, is long ago. Without one it is due.
void syncIfScheduled(std::optional<Clock::Monotonic>& last);

}  // namespace zorv
