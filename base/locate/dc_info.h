// What is known about one controller, and asking it.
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
    // Whether it answered when it was asked last. If not, all but the first three may be empty,
    // and the domain is the one that it was asked for.
    bool up = false;
    // As it was asked for, in lower case.
    std::string name{};
    Clock::Monotonic pinged{};
    // How long the answer took.
    std::chrono::duration<double> ping{};
    // The IPv4 address at which it answered.
    std::string address{};

    // Names in lower case.
    std::string domain{};
    std::string forest{};
    std::string nbDomain{};
    std::string nbHost{};
    // Its own site, this host's, and the one nearest to that; empty when the controller didn't say.
    std::string site{};
    std::string clientSite{};
    std::string nextClosestSite{};

    // DSFlag values.
    uint32_t flags = 0;
    // The bits of the services that it has, but which can't be reached from here.
    unsigned blockedServices = 0;
    // The bits of the services that nobody has needed yet, and that were therefore not tried.
    unsigned untriedServices = 0;

    bool has(DSFlag flag) const { return flags & flag; }
    bool isBlocked(ServiceType service) const { return blockedServices & serviceOf(service).bit(); }
};
// Records are replaced, never changed: who holds one can go on reading it.
using DCInfoPtr = std::shared_ptr<const DCInfo>;

enum class Sniff : bool { never, ifNeeded };

// What is known about the controller; null when nothing is. `ifNeeded` asks it unless it is known
// to be up, and then never returns null. Throws DNSUnavailableException when its name can't be
// looked up, which isn't the same as there being no such name.
DCInfoPtr getDCInfo(std::string_view name, Sniff sniff, Deadline deadline = Deadline::never());

// Where to connect to the controller: at the address where it answered last, or by its name when
// that isn't known. A look-up might have to wait for the very controller that has just died.
std::string whereToFind(std::string_view name);

// Asks the controller who it is, tries its services, and remembers what came of it. `pingTimeout`
// is for the first of these; the domain may be left out. With a `purpose`, only what that service
// needs is tried. Throws as `getDCInfo`.
DCInfoPtr SniffDC(std::string_view name, std::string_view domain,
                  std::chrono::nanoseconds pingTimeout, Deadline deadline = Deadline::never(),
                  std::optional<ServiceType> purpose = std::nullopt);

// " LDAP KPasswd"; empty when none is blocked.
std::string blockedServicesText(const DCInfo& dc);

// Replaces the host names in "dc1:88 dc2" by the addresses at which these controllers answered
// last. Those that aren't known are left out; a list with an address in it stays as it is.
std::string HostPortNamesToIPAddrs(std::string_view names);

}  // namespace zorv
