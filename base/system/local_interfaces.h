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
    SockAddr netmask;  // empty when the system doesn't tell
};

enum class InterfaceState : int { any = 0, up = 1, running = 2, upOrRunning = 3 };

// One entry for each address, in the system's order; the loopback interface is left out. Throws
// SystemException when the system doesn't tell.
std::vector<LocalInterface> getLocalInterfaces(InterfaceState state, bool withIPv6);

// Whether an interface is running that has an IPv4 address.
bool hasActiveInterface();

}  // namespace zorv
