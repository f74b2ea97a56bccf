#include "base/locate/server_entry.h"

#include "base/foundation/text.h"

namespace zorv {

std::string hostPortString(const ServerEntry& server) {
    return server.port ? server.name + ":" + std::to_string(server.port) : server.name;
}

std::string serverListToString(const ServerList& servers) {
    std::vector<std::string> names;
    for (const ServerEntry& server : servers) names.push_back(server.name);
    return joinComma(names);
}

}  // namespace zorv
