// An SNTP client (RFC 4330): reads the time of other hosts, and sets this host's clock from it.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "safe/clock.h"
#include "safe/deadline.h"

namespace zorv {

// The time of an SNTP server. Throws TimeoutException when the server is silent for 5 seconds,
// BadDataException when its name can't be resolved, and other exceptions of the Base_Exception
// family for any other failure.
time_t getNtpTime(const std::string& server, Deadline deadline = Deadline::never());

// Whether an NTP daemon or another time client keeps this host's clock.
bool isNtpdRunning();

// Sets this host's clock to the server's time. An offset of up to half a second is slewed, a larger
// one is stepped. Throws as `getNtpTime` does, and SystemException when a clock that is more than 5
// seconds off can't be set.
void setTime(const std::string& server);

// Sets the clock from the joined domain when `last` is empty or older than the interval of
// `quorad.sntp.poll`, or after `reportWrongClock`, and then updates `last`. It is meant for a timer
// of a long-running program.
void syncIfScheduled(std::optional<Clock::Monotonic>& last);

// Says that no controller of `domain` accepts this host's time. If it is the joined domain, the
// next `syncIfScheduled` sets the clock at once, unless another time client keeps it.
void reportWrongClock(std::string_view domain);

}  // namespace zorv
