// Finding the controllers of a domain.
//
// The favorite, which is the controller that served this host last, comes first. Then come the
// controllers of the host's site, those of the next closest site, and all others. Each is sniffed
// before it is returned. Call `reportSuccess` or `reportFailure` after using a controller, since
// the next search takes that into account.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/locate/server_entry.h"
#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// The options of a search. Scripts use the same names and numbers.
enum GetDCFlags : unsigned {
    GETDC_FLAGS_NONE = 0,
    // Return all usable controllers, not just the best one.
    GETDC_FLAGS_GET_ALL = 0x01,
    GETDC_FLAGS_WRITABLE = 0x02,
    // Return the candidates without sniffing them. No favorite is stored then.
    GETDC_FLAGS_NO_LIVE_TEST = 0x04,
    // Sniff even the controllers that are known to be up or dead.
    GETDC_FLAGS_DONT_READ_CACHE = 0x08,
    // Don't prefer the favorite.
    GETDC_FLAGS_IGNORE_KSET = 0x10,
    // Give slow controllers more time: use `dc.deep.sweep.pattern`.
    GETDC_FLAGS_DEEP_SWEEP = 0x20,
    // Put the quickest controller first, if `dc.speed.sort` is set.
    GETDC_FLAGS_SPEED_SORT = 0x40,
    // With GET_ALL: return the controllers of all sites.
    GETDC_FLAGS_ANY_SITE = 0x80,
};
constexpr GetDCFlags operator|(GetDCFlags a, GetDCFlags b) {
    return static_cast<GetDCFlags>(static_cast<unsigned>(a) | b);
}

// The controllers of `domain` that offer `service`, best first; empty when there are none. Throws
// the exception of a failed DNS look-up when none was found because of it, TimeoutException when
// the deadline passed first, and BaseException for a service that an MIT realm can't have.
// `preferSystemCopy` starts with root's favorite in place of the calling user's.
ServerList getDCsForDomain(std::string_view domain, ServiceType service,
                           GetDCFlags flags = GETDC_FLAGS_NONE,
                           Deadline deadline = Deadline::never(), bool preferSystemCopy = false);

// The best controller of any site that is not named in `tried`; empty when none answers. It is
// meant for when a controller refuses this host's time, and says so with `reportWrongClock` if the
// domain has only one. It asks few controllers, however large the domain is, and leaves the
// favorites alone.
ServerList getOtherDC(std::string_view domain, ServiceType service,
                      const std::vector<std::string>& tried, GetDCFlags flags = GETDC_FLAGS_NONE);

// The name of the best controller; an empty `domain` means the joined domain. Returns `otherwise`
// when none is found, and logs a failure instead of throwing.
std::string getDCForDomain(std::string_view domain, ServiceType service,
                           GetDCFlags flags = GETDC_FLAGS_NONE, std::string_view otherwise = {},
                           Deadline deadline = Deadline::never(), bool preferSystemCopy = false);

// These record how the use of a controller went. After a failure the controller counts as dead
// until it is sniffed again, and comes after the others for an hour (`dc.penalty.time`).
void reportSuccess(std::string_view server);
void reportFailure(std::string_view server);

// Searches again in the domains whose last sweep is older than `domain.live.cache.refresh` (for
// dead domains: `domain.dead.cache.refresh`), and drops old controller records. It is meant for a
// timer of a long-running program.
void refresh();

}  // namespace zorv
