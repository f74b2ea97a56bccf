// The record of one domain controller, and sniffing it: an LDAP ping followed by probes of its
// services.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/locate/services.h"
#include "safe/clock.h"
#include "safe/deadline.h"

namespace zorv {

struct DCInfo {
    // Whether the controller answered when it was last asked. If not, only `name` and `pinged` are
    // sure to be set, and `domain` is the domain that it was asked for.
    bool up = false;
    // The host name under which it was asked, in lower case.
    std::string name{};
    Clock::Monotonic pinged{};
    // Until when another ping would tell nothing new about a controller that is down.
    Clock::Monotonic restsUntil{};
    // How long the answer to the LDAP ping took.
    std::chrono::duration<double> ping{};
    // The IPv4 address at which it answered.
    std::string address{};

    // The DNS and NetBIOS names from its answer, in lower case.
    std::string domain{};
    std::string forest{};
    std::string nbDomain{};
    std::string nbHost{};
    // The controller's site, this host's site, and the site closest to this host's. Each is empty
    // when the controller didn't name it.
    std::string site{};
    std::string clientSite{};
    std::string nextClosestSite{};

    // DSFlag values.
    uint32_t flags = 0;
    // The set of services (see Service::bit) that it offers, but that can't be reached from here.
    unsigned blockedServices = 0;
    // The set of services that have not been probed, because no search has needed them yet.
    unsigned untriedServices = 0;

    bool has(DSFlag flag) const { return flags & flag; }
    bool isBlocked(ServiceType service) const { return blockedServices & serviceOf(service).bit(); }
};
// Records are replaced, never changed, so a holder can read one without a lock.
using DCInfoPtr = std::shared_ptr<const DCInfo>;

enum class Sniff : bool { never, ifNeeded };

// The record of the controller `name`, however old; null when there is none. `Sniff::ifNeeded`
// sniffs the controller unless it is known to be up, and never returns null. It throws when DNS
// could not be asked for the name; a name that doesn't exist gives a record that is not `up`.
DCInfoPtr getDCInfo(std::string_view name, Sniff sniff, Deadline deadline = Deadline::never());

// The address at which the controller answered last, or its name when it isn't known to be up. This
// avoids a DNS look-up, which might have to wait for the very controller that has just died.
std::string whereToFind(std::string_view name);

// Pings the controller, probes its services, and stores and returns the new record. `pingTimeout`
// limits the ping; `domain` may be empty. With a `purpose`, only the ports that this service needs
// are probed. Throws as `getDCInfo` does.
DCInfoPtr SniffDC(std::string_view name, std::string_view domain,
                  std::chrono::nanoseconds pingTimeout, Deadline deadline = Deadline::never(),
                  std::optional<ServiceType> purpose = std::nullopt);

// The labels of the blocked services, such as " LDAP KPasswd"; empty when none is blocked.
std::string blockedServicesText(const DCInfo& dc);

// Replaces the host names in a list such as "dc1:88 dc2" with the addresses at which these
// controllers answered last. Unknown and dead controllers are left out. A list that already has an
// address in it is returned unchanged.
std::string HostPortNamesToIPAddrs(std::string_view names);

}  // namespace zorv
