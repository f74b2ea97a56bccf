// Asking the candidates of a search, round after round until one of them will do.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/locate/server_entry.h"
#include "safe/deadline.h"

namespace zorv {

struct LiveServer {
    ServerEntry server;
    // Null when it wasn't asked.
    DCInfoPtr dc;
};
using LiveServers = std::vector<LiveServer>;

// How often those who are silent are asked. After a single round it is too early to take them for
// dead.
enum class Rounds : uint8_t { first, all };

// Those that answer and are good for the service, in the order given, but with those behind that
// failed lately. The search is over when there is one, unless `flags` ask for all or for the
// quickest. Throws when some name could not be looked up and none of the others will do.
LiveServers SniffList(const ServerList& servers, std::string_view domain, ServiceType service,
                      GetDCFlags flags, Deadline deadline, Rounds rounds = Rounds::all);

}  // namespace zorv
