// One server in the result of a search for controllers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace zorv {

struct ServerEntry {
    // The host name, in lower case.
    std::string name;
    // 0 stands for the service's default port.
    uint16_t port = 0;
    // These come from the SRV record. The lowest priority is preferred, then the highest weight.
    uint16_t priority = 0;
    uint16_t weight = 0;
};
using ServerList = std::vector<ServerEntry>;

// "dc1.example.com:389", or only the name when the port is 0.
std::string hostPortString(const ServerEntry& server);
// The servers' names, separated by commas, for the log.
std::string serverListToString(const ServerList& servers);

}  // namespace zorv
