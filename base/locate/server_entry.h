// A controller as callers get it: where a service is offered.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace zorv {

struct ServerEntry {
    // In lower case.
    std::string name;
    // 0 is the service's own port.
    uint16_t port = 0;
    // From the service record: the lowest priority first, then the highest weight.
    uint16_t priority = 0;
    uint16_t weight = 0;
};
using ServerList = std::vector<ServerEntry>;

// "dc1.example.com:389", without the port when there is none.
std::string hostPortString(const ServerEntry& server);
// The names, for the log.
std::string serverListToString(const ServerList& servers);

}  // namespace zorv
