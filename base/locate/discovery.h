// Finding the controllers of a domain.
//
// The controller that served this host last comes first, then those of the host's site and of the
// next closest one, then all others. Each is asked before it is recommended. Tell with
// `reportSuccess` and `reportFailure` how it went, since the next search heeds that.
#pragma once

#include <string>
#include <string_view>

#include "base/locate/server_entry.h"
#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// Scripts know these names and numbers too.
enum GetDCFlags : unsigned {
    GETDC_FLAGS_NONE = 0,
    // All that can be used, not just the best one.
    GETDC_FLAGS_GET_ALL = 0x01,
    GETDC_FLAGS_WRITABLE = 0x02,
    // Without asking the controllers. Nothing is remembered then.
    GETDC_FLAGS_NO_LIVE_TEST = 0x04,
    // Asks even those that are known to be up.
    GETDC_FLAGS_DONT_READ_CACHE = 0x08,
    // No preference for the controller that served last.
    GETDC_FLAGS_IGNORE_KSET = 0x10,
    // Gives slow controllers more time.
    GETDC_FLAGS_DEEP_SWEEP = 0x20,
    // The quickest first, when the configuration allows it.
    GETDC_FLAGS_SPEED_SORT = 0x40,
    // With GET_ALL: those of all sites.
    GETDC_FLAGS_ANY_SITE = 0x80,
};
constexpr GetDCFlags operator|(GetDCFlags a, GetDCFlags b) {
    return static_cast<GetDCFlags>(static_cast<unsigned>(a) | b);
}

// The controllers of the domain that offer the service, best first. Empty when there are none.
// Throws what DNS look-ups throw when nobody could tell, TimeoutException when the deadline passed
// before one was found, and BaseException for a service that an MIT realm can't have.
// `preferSystemCopy` starts with the controller that served root last, not with the caller's own.
ServerList getDCsForDomain(std::string_view domain, ServiceType service,
                           GetDCFlags flags = GETDC_FLAGS_NONE,
                           Deadline deadline = Deadline::never(), bool preferSystemCopy = false);

// The name of the best one, of the joined domain when `domain` is empty. `otherwise` when none can
// be found; the log says why.
std::string getDCForDomain(std::string_view domain, ServiceType service,
                           GetDCFlags flags = GETDC_FLAGS_NONE, std::string_view otherwise = {},
                           Deadline deadline = Deadline::never(), bool preferSystemCopy = false);

// How the use of a controller went. One that failed is taken for dead until it is asked again, and
// stays behind the others for an hour (`dc.penalty.time`).
void reportSuccess(std::string_view server);
void reportFailure(std::string_view server);

// For a timer of a long-running program: searches anew where the last time is long ago, and forgets
// controllers that weren't met since.
void refresh();

}  // namespace zorv
