/*
 * Turns the system's linked list of interface addresses into values that outlive it, leaving out
 * entries by flags and address family. An interface with several addresses appears once for each.
 */
#include "base/system/local_interfaces.h"

#include <ifaddrs.h>
#include <net/if.h>

#include <memory>

#include "base/foundation/exception.h"

namespace zorv {

// The enum's values serve as bits: `upOrRunning` is 3 and gives both flags.
static unsigned requiredFlags(InterfaceState state) {
    const int bits = static_cast<int>(state);
    return (bits & 1 ? IFF_UP : 0) | (bits & 2 ? IFF_RUNNING : 0);
}

std::vector<LocalInterface> getLocalInterfaces(InterfaceState state, bool withIPv6) {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) throw SystemException("Unable to fetch IP addresses");
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> release(first, freeifaddrs);

    std::vector<LocalInterface> interfaces;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        const unsigned flags = entry->ifa_flags;
        // The system may list an interface without an address, and its null pointer must not be
        // followed.
        if (!entry->ifa_addr || (flags & IFF_LOOPBACK)) continue;
        // One matching flag is enough. `any` has an empty mask, which would match nothing, so it
        // is tested apart.
        if (state != InterfaceState::any && !(flags & requiredFlags(state))) continue;
        const SockAddr address(*entry->ifa_addr);
        if (address.family() != AF_INET && !(withIPv6 && address.family() == AF_INET6)) continue;
        interfaces.push_back({entry->ifa_name, flags, address,
                              entry->ifa_netmask ? SockAddr(*entry->ifa_netmask) : SockAddr()});
    }
    return interfaces;
}

bool hasActiveInterface() { return !getLocalInterfaces(InterfaceState::running, false).empty(); }

}  // namespace zorv
