// The time of other hosts, and setting this host's clock by it.
#pragma once

#include <ctime>
#include <string>

#include "safe/deadline.h"

namespace zorv {

// Asks an SNTP server. Throws TimeoutException when it is silent for 5 seconds, BadDataException
// when there is no such host, SystemException for everything else.
time_t getNtpTime(const std::string& server, Deadline deadline = Deadline::never());

// Whether this host runs a time daemon of its own.
bool isNtpdRunning();

// Moves this host's clock to the server's time: slowly when little is missing, else at once. Throws
// as `getNtpTime`, and SystemException when the clock can't be set.
void setTime(const std::string& server);

}  // namespace zorv
