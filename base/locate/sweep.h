// The sweep: sniffs the candidates of a search in rounds with growing time-outs, until one is
// usable.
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
    // The server's record; null when it wasn't sniffed.
    DCInfoPtr dc;
};
using LiveServers = std::vector<LiveServer>;

// Whether to run only the first round or all rounds. Servers that are silent in a single round are
// not marked dead.
enum class Rounds : uint8_t { first, all };

// Returns the `servers` that answer and can be used for `service`. They keep their order, but those
// that failed within `dc.penalty.time` come last. The sweep ends with the first usable server,
// unless `flags` ask for all, for a deep sweep or for the quickest. Throws when a DNS look-up
// failed and no other server is usable.
LiveServers SniffList(const ServerList& servers, std::string_view domain, ServiceType service,
                      GetDCFlags flags, Deadline deadline, Rounds rounds = Rounds::all);

}  // namespace zorv
