// The host's own addresses.
#pragma once

#include <string>
#include <vector>

#include "base/system/sockaddr.h"

namespace zorv {

struct LocalInterface {
    std::string name;
    unsigned flags;  // IFF_UP and others
    SockAddr address;
    SockAddr netmask;  // empty when the interface has no netmask
};

enum class InterfaceState : int { any = 0, up = 1, running = 2, upOrRunning = 3 };

// Lists the addresses of the interfaces that are in `state`, in the system's order, without the
// loopback interface. Throws SystemException when `getifaddrs` fails.
std::vector<LocalInterface> getLocalInterfaces(InterfaceState state, bool withIPv6);

// Whether any running interface other than the loopback has an IPv4 address.
bool hasActiveInterface();

}  // namespace zorv
